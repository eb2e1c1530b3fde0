import { useState } from 'react';
import { Icon } from '../../kit/icon.tsx';

/** The icon that a site gave itself, or a globe. */
export function FaviconImage({ source }: { source: string | undefined }) {
  const [failed, setFailed] = useState<string>();
  if (!isFaviconSource(source) || source === failed) return <Icon name="globe" className="text-muted-foreground" />;
  return <img src={source} alt="" width={16} height={16} onError={() => setFailed(source)} className="shrink-0" />;
}

/** An image in itself, or a file of our own: a page must not make this window fetch anything. */
export function isFaviconSource(source: string | undefined): source is string {
  if (!source || source !== source.trim()) return false;
  if (/^data:image\//i.test(source)) return true;
  return !/^[a-z][a-z\d+.-]*:|^\/\/|[\s\\]/i.test(source);
}
