import { hasNonWhitespaceControlChars } from '../../../shared/display-safe-text.ts';
import { maskSensitiveData } from '../../../shared/dlp/personal-data.ts';
import { isRecord } from '../../../shared/is-record.ts';
import type { SessionMetadata } from '../../../shared/session-rows.ts';
import type { WireBindingRules } from '../../sessions/contracts.ts';
import type { ChildSessions, StoredChild } from './child-sessions.ts';
import { isTerminalTaskState } from './task-states.ts';

// A peer's task runs as a child that belongs to one of the user's profiles, served as an agent. The profile, its folder
// and its tools are checked when the child starts, and the child says on disk whose it is.

export interface A2AProfileBinding {
  handlerId: string;
  profile: { name: string; body: string; sourceTools: readonly string[]; model?: string; mode?: string };
  project: { root: string; name?: string };
}

const HANDLER_ID = /^[a-z][a-z0-9-]{0,127}$/;
const INTERNAL_ORIGIN = 'a2a-wire-';
const INVALID_HANDLER = 'invalid-handler';

const isA2AHandlerId = (value: unknown): value is string => typeof value === 'string' && HANDLER_ID.test(value);

/** Stands for the peer where other children name the conversation that started them. */
export const internalOriginOf = (handlerId: unknown): string =>
  `${INTERNAL_ORIGIN}${isA2AHandlerId(handlerId) ? handlerId : INVALID_HANDLER}`;

export const wireBindingRules: WireBindingRules = {
  isValidHandlerId: isA2AHandlerId,
  isValidInternalOrigin: (value) =>
    value.startsWith(INTERNAL_ORIGIN) && isA2AHandlerId(value.slice(INTERNAL_ORIGIN.length)),
};

const MAX_NAME = 120;
const MAX_WORD = 256;
const MAX_ROOT = 2_048;
/** They would pass for the host's own words where the name is shown. */
const REFUSED_NAME = /[<>[\]]|^(?:host|system|user|assistant|qor)$/i;

const isText = (value: unknown, max: number): value is string => typeof value === 'string' && value.length <= max;
const isSafeText = (value: unknown, max: number): value is string =>
  isText(value, max) && value.trim() !== '' && !hasNonWhitespaceControlChars(value) && !/[\t\n\r]/.test(value);
const isOptionalText = (value: unknown, max: number) => value === undefined || isText(value, max);

export function checkSubAgentProfileBinding(value: unknown): value is A2AProfileBinding {
  try {
    if (!isRecord(value)) return false;
    const { handlerId, profile, project } = value;
    if (!isA2AHandlerId(handlerId) || !isRecord(profile) || !isRecord(project)) return false;
    const { name, body, sourceTools, model, mode } = profile;
    return (
      isSafeText(name, MAX_NAME) &&
      !REFUSED_NAME.test(name.trim()) &&
      maskSensitiveData(name).masked === name &&
      typeof body === 'string' &&
      Array.isArray(sourceTools) &&
      sourceTools.every((tool) => isText(tool, MAX_WORD) && tool !== '') &&
      isOptionalText(model, MAX_WORD) &&
      isOptionalText(mode, MAX_WORD) &&
      isSafeText(project['root'], MAX_ROOT) &&
      isOptionalText(project['name'], MAX_NAME)
    );
  } catch {
    return false; // a value that cannot be read
  }
}

export type WireChild = StoredChild & Required<Pick<SessionMetadata, 'sourceTools' | 'a2aWireHandlerId'>>;

/** A removed folder leaves its finished tasks without one. */
export const isDetached = ({ projectRoot, subAgentTaskState }: SessionMetadata): boolean =>
  !projectRoot && isTerminalTaskState(subAgentTaskState);

export function resolveA2AWireBindingMetadata(
  sessions: ChildSessions,
  childSessionId: unknown,
  handlerId: unknown,
): WireChild | undefined {
  const child = isA2AHandlerId(handlerId) ? sessions.load(childSessionId) : undefined;
  if (!child) return undefined;
  const { subAgentTaskState, subAgentSuspensionReason: reason, subAgentSuspensionPrompt: prompt } = child;
  const isWaiting = subAgentTaskState === 'TASK_STATE_INPUT_REQUIRED';
  const holds =
    (Boolean(child.projectRoot) || isDetached(child)) &&
    child.sourceTools !== undefined &&
    child.a2aWireHandlerId === handlerId &&
    child.a2aWireInternalOrigin === child.originSessionId &&
    subAgentTaskState !== undefined &&
    (isWaiting ? reason !== undefined && Boolean(prompt?.trim()) : reason === undefined && prompt === undefined);
  return holds ? (child as WireChild) : undefined;
}
