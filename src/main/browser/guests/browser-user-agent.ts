import { APP_VERSION } from '../../release/app-version.ts';

const PLATFORMS: Readonly<Record<string, string>> = {
  darwin: 'Macintosh; Intel Mac OS X 10_15_7',
  win32: 'Windows NT 10.0; Win64; x64',
};

/** Sites learn no more of the machine than any browser tells. */
export function browserUserAgent(chromiumVersion: string, platform: string = process.platform): string {
  const major = /^(\d+)\./.exec(chromiumVersion)?.[1];
  if (!major) {
    const given = JSON.stringify(chromiumVersion);
    throw new Error(`browser user agent: no Chromium version in this runtime (got ${given})`);
  }
  const system = PLATFORMS[platform] ?? 'X11; Linux x86_64';
  const engine = `AppleWebKit/537.36 (KHTML, like Gecko) Chrome/${major}.0.0.0 Safari/537.36`;
  return `Mozilla/5.0 (${system}) ${engine} Qor/${APP_VERSION}`;
}
