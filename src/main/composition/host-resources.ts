import { isAbsolute } from 'node:path';

// Where the files lie that came with the application. Many modules need one of them and have no way to the host.
export interface HostResources {
  readonly resourcePath: string;
  readonly isPackaged: boolean;
}

let configured: HostResources | undefined;

export function configureHostResources({ resourcePath, isPackaged }: HostResources): void {
  if (!isAbsolute(resourcePath)) throw new Error('host-resources-path-must-be-absolute');
  configured = Object.freeze({ resourcePath, isPackaged });
}

export const getConfiguredHostResources = (): HostResources | undefined => configured;

export function getHostResources(): HostResources {
  if (!configured) throw new Error('host-resources-unavailable');
  return configured;
}
