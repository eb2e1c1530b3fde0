import { isOwnAddress } from '../../../desktop/origins.ts';
import type { GuestAttachment } from '../../../desktop/types.ts';
import { BROWSER_PARTITION } from '../../../shared/browser-partition.ts';
import { validateExternalUrl } from '../../../shared/external-url.ts';

/** Where a page, and not the user, may lead a tab. */
export const mayShow = (url: string): boolean =>
  url === 'about:blank' || (validateExternalUrl(url).ok && !isOwnAddress(url));

/** Whether a window's document may show this as a page of the web browser. */
export const isBrowserGuest = ({ partition, src }: Pick<GuestAttachment, 'partition' | 'src'>): boolean =>
  partition === BROWSER_PARTITION && (src === '' || mayShow(src));
