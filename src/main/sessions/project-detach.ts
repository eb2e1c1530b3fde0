import { projectRootKey } from '../../shared/project-names.ts';
import { type A2ATaskState, isTerminalTaskState, type SessionMetadata } from '../../shared/session-rows.ts';
import { isWireBound } from './metadata-format.ts';

/** What a session that worked for a peer was, when its project was taken away. It keeps that to its end. */
interface DetachedWireTerminal {
  taskState: A2ATaskState;
  handlerId: string;
  internalOrigin: string;
  originSessionId: string;
  sourceTools: string[];
  subAgentTitle?: string;
}

// A project that the user removed must not come back with a save that began before. Whoever saves asks here whether the
// project is still the session's to have.
export class DetachedProjects {
  readonly #roots = new Set<string>();
  /** Counts how often a root was detached: a save that spans one such moment is as good as an earlier one. */
  readonly #generations = new Map<string, number>();
  readonly #terminals = new Map<string, DetachedWireTerminal>();

  detach(root: string): void {
    const key = projectRootKey(root);
    if (key === undefined) return;
    this.#roots.add(key);
    this.#generations.set(key, this.#generation(key) + 1);
  }

  /** The user has the project back. */
  reattach(root: string): void {
    const key = projectRootKey(root);
    if (key !== undefined) this.#roots.delete(key);
  }

  forgetSession(sessionId: string): void {
    this.#terminals.delete(sessionId);
  }

  /** Call it before waiting for the session's turn; the answer tells, when the turn has come, what may be written. */
  watch(projectRoot: string | undefined): (sessionId: string, metadata: SessionMetadata) => SessionMetadata {
    const key = projectRootKey(projectRoot);
    const before = key === undefined ? 0 : this.#generation(key);
    return (sessionId, metadata) => {
      const isGone = key !== undefined && (this.#roots.has(key) || this.#generation(key) !== before);
      return this.admit(sessionId, metadata, isGone);
    };
  }

  admit(
    sessionId: string,
    metadata: SessionMetadata,
    isGone = this.#isDetached(metadata.projectRoot),
  ): SessionMetadata {
    const terminal = this.#terminals.get(sessionId);
    if (terminal) return withTerminal(metadata, terminal);
    if (!isGone) return metadata;
    const detached = withoutProject(metadata);
    this.#rememberTerminal(sessionId, detached);
    return detached;
  }

  #isDetached(projectRoot: string | undefined): boolean {
    const key = projectRootKey(projectRoot);
    return key !== undefined && this.#roots.has(key);
  }

  #generation = (key: string): number => this.#generations.get(key) ?? 0;

  #rememberTerminal(sessionId: string, metadata: SessionMetadata): void {
    const { subAgentTaskState: taskState, a2aWireHandlerId: handlerId, originSessionId, subAgentTitle } = metadata;
    const { a2aWireInternalOrigin: internalOrigin, sourceTools } = metadata;
    if (!taskState || !isTerminalTaskState(taskState) || !handlerId || !internalOrigin || !sourceTools) return;
    if (internalOrigin !== originSessionId) return;
    this.#terminals.set(sessionId, {
      taskState,
      handlerId,
      internalOrigin,
      originSessionId,
      sourceTools: [...sourceTools],
      ...(subAgentTitle !== undefined && { subAgentTitle }),
    });
  }
}

function withoutProject(metadata: SessionMetadata): SessionMetadata {
  const { projectRoot: _root, projectName: _name, ...rest } = metadata;
  if (!isWireBound(rest)) return rest;
  const { subAgentSuspensionReason: _reason, subAgentSuspensionPrompt: _prompt, ...settled } = rest;
  return isTerminalTaskState(rest.subAgentTaskState)
    ? settled
    : { ...settled, subAgentTaskState: 'TASK_STATE_CANCELED' };
}

function withTerminal(metadata: SessionMetadata, terminal: DetachedWireTerminal): SessionMetadata {
  const { subAgentTitle: _title, ...rest } = withoutProject(metadata);
  return {
    ...rest,
    subAgentTaskState: terminal.taskState,
    a2aWireHandlerId: terminal.handlerId,
    a2aWireInternalOrigin: terminal.internalOrigin,
    originSessionId: terminal.originSessionId,
    sourceTools: [...terminal.sourceTools],
    ...(terminal.subAgentTitle !== undefined && { subAgentTitle: terminal.subAgentTitle }),
  };
}
