import type { SecretEncryption } from '../secrets/secret-encryption.ts';

// The one record through which boot stages and services reach the platform they run on.
// The desktop and the headless host build theirs; `desktop` is absent where no window can be shown.
export type HostFetch = (url: string | URL | Request, options?: RequestInit) => Promise<Response>;

// One HTTP request whose redirects come back unfollowed. `handoff` runs right before the first bytes leave.
export interface SingleHopFetch extends HostFetch {
  sendWithHandoff(
    url: string | URL | Request,
    options: RequestInit | undefined,
    handoff: () => void,
  ): Promise<Response>;
}

// Grows from its owners' files by declaration merging, as ServiceMap does.
export interface DesktopHostServices {
  // Runs first of all at shutdown, before any service stops.
  beforeShutdown(): void;
  closeDocuments(signal: AbortSignal): Promise<void>;
}

export interface HostServices {
  readonly userDataPath: string;
  readonly resourcePath: string;
  readonly systemLocale: string;
  readonly isPackaged: boolean;
  readonly encryption: SecretEncryption;
  readonly networkFetch: HostFetch;
  readonly singleHopNetworkFetch: SingleHopFetch;
  readonly llmFetch: HostFetch;
  exit(code: number): void;
  relaunch(): void;
  close(): Promise<void>;
  readonly desktop?: DesktopHostServices;
}
