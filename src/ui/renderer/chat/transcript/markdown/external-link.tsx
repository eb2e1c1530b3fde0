import type { MouseEvent, ReactNode } from 'react';
import { validateExternalUrl } from '../../../../../shared/external-url.ts';
import { requireQorApi } from '../../../qor-api.ts';

export const externalHref = (url: string): string => {
  const checked = validateExternalUrl(url);
  return checked.ok ? checked.url : '';
};

// An address in an answer opens in the user's browser, never in this window, whatever button or key is used.
export function ExternalLink({ href, children }: { href?: string | undefined; children?: ReactNode }) {
  if (!href) return <>{children}</>;
  const open = (event: MouseEvent) => {
    event.preventDefault();
    if (event.button > 1) return;
    requireQorApi()
      .openExternalUrl(href)
      .catch((error: unknown) => console.warn('[transcript] a link was not opened:', error));
  };
  return (
    <a
      href={href}
      title={href}
      draggable={false}
      rel="noreferrer"
      className="text-link-fg underline underline-offset-3"
      onClick={open}
      onAuxClick={open}
    >
      {children}
    </a>
  );
}
