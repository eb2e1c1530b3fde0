// Shared code has no Node types and also runs in pages, where there is no process at all.
export type Environment = Readonly<Record<string, string | undefined>>;

interface HostProcess {
  env: Environment;
  platform: string;
}

function hostProcess(): HostProcess | undefined {
  return (globalThis as { process?: HostProcess }).process;
}

export function hostEnvironment(): Environment {
  return hostProcess()?.env ?? {};
}

/** Empty in a page. */
export function hostPlatform(): string {
  return hostProcess()?.platform ?? '';
}

/** macOS and Windows find a file whatever the case of its name. */
export function hostIgnoresPathCase(): boolean {
  const platform = hostPlatform();
  return platform === 'darwin' || platform === 'win32';
}
