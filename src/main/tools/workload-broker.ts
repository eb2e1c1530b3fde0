import type { ToolExecutionResult, ToolInput } from '../tool-execution/contracts.ts';

// Where a container does the agent's work, the file tools work in there, too: they send it one operation instead of
// touching the host's files. Who runs the container brings this runtime.

/** What a grant allows one call to use. */
export interface RouteBinding {
  readonly route: string;
  readonly disposableAuthority: string | null;
  readonly brokeredWorkloadCapability?: unknown;
  readonly workloadCorrelationAuthority?: unknown;
}

export interface WorkloadBrokerRuntime {
  isWorkloadBrokerActive(): boolean;
  isActiveWorkloadBrokerCwd(cwd: string): boolean;
  /** Throws for a path that the container does not admit. */
  resolveBrokeredWorkloadPath(capability: unknown, path: string): string;
  executeBrokeredWorkloadRequest(
    capability: unknown,
    operation: string,
    payload: ToolInput,
    correlationAuthority: unknown,
    signal: AbortSignal,
  ): Promise<ToolExecutionResult>;
  /** Spends the grant. Answers nothing for one that is not for this very call. */
  consumeExecutionGrantForBuiltinToolInvocation(call: {
    grant: unknown;
    toolName: string;
    normalizedInput: ToolInput;
    cwd: string;
  }): RouteBinding | null;
}

const refuse = () => {
  throw new Error('This host has no container to work in.');
};

const noBroker: WorkloadBrokerRuntime = {
  isWorkloadBrokerActive: () => false,
  isActiveWorkloadBrokerCwd: () => false,
  resolveBrokeredWorkloadPath: refuse,
  executeBrokeredWorkloadRequest: async () => refuse(),
  consumeExecutionGrantForBuiltinToolInvocation: () => null,
};

let load = async (): Promise<WorkloadBrokerRuntime> => noBroker;
let loaded: Promise<WorkloadBrokerRuntime> | undefined;

/** Before the first call of a tool. The answer takes it back. */
export function provideWorkloadBroker(loader: () => Promise<WorkloadBrokerRuntime>): () => void {
  load = loader;
  loaded = undefined;
  return () => {
    if (load !== loader) return;
    load = async () => noBroker;
    loaded = undefined;
  };
}

export const workloadBroker = (): Promise<WorkloadBrokerRuntime> => (loaded ??= load());
