import { readdirSync, statSync } from 'node:fs';
import type { SessionMetadata, SubAgentSessionRef } from '../../../shared/session-rows.ts';
import { isSafeSessionId } from '../../sessions/session-folders.ts';
import type { SessionStore } from '../../sessions/session-store.ts';
import { isResumableTaskState } from './task-states.ts';

export interface StoredChild extends SessionMetadata {
  originSessionId: string;
  subAgentTitle: string;
}

/** A child that never finds an end must not go on for ever on its parent's money. */
export const MAX_BUDGET_RESUMES = 5;
const MAX_QUESTION_ANSWERS = 20;

const METADATA_SUFFIX = '.meta.json';

// What is on disk of the children: whose they are, and how each stands.
export class ChildSessions {
  readonly store: SessionStore;
  #parents: { readonly at: bigint; readonly list: { originSessionId: string; projectRoot?: string }[] } | undefined;

  constructor(store: SessionStore) {
    this.store = store;
  }

  load(childSessionId: unknown): StoredChild | undefined {
    if (!isSafeSessionId(childSessionId)) return undefined;
    const metadata = this.store.loadSessionMetadata(childSessionId);
    const isChild = metadata?.sessionKind === 'subagent' && metadata.originSessionId && metadata.subAgentTitle;
    return isChild ? (metadata as StoredChild) : undefined;
  }

  isPersistedSpawnOfOrigin(originSessionId: string, childSessionId: string): boolean {
    return originSessionId !== '' && this.load(childSessionId)?.originSessionId === originSessionId;
  }

  ofOrigin(originSessionId: string): SubAgentSessionRef[] {
    return this.store.listSubAgentSessionsForOrigin(originSessionId);
  }

  /** Also true of a child that is not known. */
  isResumeExhausted(childSessionId: string): boolean {
    const child = this.load(childSessionId);
    if (!child) return true;
    const { subAgentSuspensionReason: reason, budgetResumeCount = 0, questionAnswerCount = 0 } = child;
    return reason === 'question'
      ? questionAnswerCount >= MAX_QUESTION_ANSWERS
      : budgetResumeCount >= MAX_BUDGET_RESUMES;
  }

  isResumable(childSessionId: string): boolean {
    const child = this.load(childSessionId);
    return (
      isResumableTaskState(child?.subAgentTaskState) &&
      child?.subAgentSuspensionReason !== undefined &&
      !this.isResumeExhausted(childSessionId)
    );
  }

  /** Asked for with every look at the sidebar: the files are read again only when one of them has been replaced. */
  parents(): readonly { originSessionId: string; projectRoot?: string }[] {
    const { sessions: folder } = this.store.folders;
    const at = statSync(folder, { bigint: true }).mtimeNs;
    if (this.#parents?.at !== at) {
      const parents = new Map<string, { originSessionId: string; projectRoot?: string }>();
      for (const name of readdirSync(folder).filter((each) => each.endsWith(METADATA_SUFFIX))) {
        const child = this.load(name.slice(0, -METADATA_SUFFIX.length));
        if (!isSafeSessionId(child?.originSessionId)) continue;
        const { originSessionId, projectRoot } = child!;
        parents.set(JSON.stringify([originSessionId, projectRoot]), {
          originSessionId,
          ...(projectRoot && { projectRoot }),
        });
      }
      this.#parents = { at, list: [...parents.values()] };
    }
    return this.#parents!.list;
  }
}
