import type { Dispatcher } from 'undici';
import type { SingleHopFetch } from '../composition/host-services.ts';
import { bufferRequestBody } from './request-body.ts';

/** `load` answers what requests go through: nothing of it is needed before the first one that hands over a credential. */
export function createSingleHopFetch(load: () => Promise<Dispatcher>): SingleHopFetch {
  const single: SingleHopFetch['sendWithHandoff'] = async (url, init, handoff) => {
    const buffered = await bufferRequestBody(url, init);
    const { desktopSingleHopFetch } = await import('../desktop-host/single-hop-fetch.ts');
    return desktopSingleHopFetch(await load()).sendWithHandoff(url, buffered, handoff);
  };
  return Object.assign(
    (url: string | URL | Request, init?: RequestInit) => fetch(url, { ...init, redirect: 'manual' }),
    { sendWithHandoff: single },
  );
}
