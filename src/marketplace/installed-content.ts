// What windows know of the files of installed packages: their addresses, and the fonts among them.
export const CONTENT_ASSET_SCHEME = 'qor-content';
const ASSET_ADDRESS = new RegExp(`^${CONTENT_ASSET_SCHEME}://t[0-9a-f]{32}/([^/]+)/`);

export interface InstalledFontFace {
  url: string;
  format: string;
  weight: string;
  style: string;
}

export interface InstalledFont {
  /** Of the package. */
  name: string;
  family: string;
  /** Chosen as a font of the interface by this text. */
  stack: string;
  faces: readonly InstalledFontFace[];
}

/** The family under which pages know the font of a package. */
export const fontAlias = (packageName: string): string => `qor-font-${packageName}`;

export function isContentAssetUrl(url: unknown, kind: string): url is string {
  const [, actual] = (typeof url === 'string' && ASSET_ADDRESS.exec(url)) || [];
  return actual === kind;
}
