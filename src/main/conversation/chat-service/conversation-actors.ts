/*
 * Defines who can command a conversation and checks that a value has the form of such an actor.
 * Two actors are fixed constants for this machine; devices and bridges carry a prefixed identity,
 * and with it the guard that tells whether their access still holds. The same pairing check serves
 * the assertion and the factory, so what the factory makes also passes the assertion. From an
 * accepted actor the authority for its turns is derived, and the user and programs of this machine
 * have none.
 */
import { CodedError } from '../../../shared/coded-error.ts';
import { hasControlChars } from '../../../shared/display-safe-text.ts';
import { isRecord } from '../../../shared/is-record.ts';
import {
  type BridgeBinding,
  type BridgeGuard,
  isRemoteControllerAuthorityCurrent,
  type PairedShareGuard,
  type PlatformBridgeAuthority,
  type RemoteControllerAuthority,
  type TailnetControllerAuthority,
} from '../../../shared/remote-controller.ts';
import { isPositiveSafeInteger } from '../../../shared/safe-integer.ts';

// Who commands a conversation. Only host code makes an actor, after its own check of the sender: the shape of one proves
// nothing, so none may ever be taken from a request.
export type ConversationActor =
  | { readonly kind: 'desktop-owner'; readonly actorId: 'desktop-local' }
  | { readonly kind: 'external-surface'; readonly actorId: 'loopback-local' }
  | TailnetControllerAuthority
  | PlatformBridgeAuthority;

/**
 * Shared by everybody who imports it, hence frozen.
 */
export const DESKTOP_OWNER: ConversationActor = Object.freeze({ kind: 'desktop-owner', actorId: 'desktop-local' });
export const LOOPBACK_SURFACE: ConversationActor = Object.freeze({
  kind: 'external-surface',
  actorId: 'loopback-local',
});

/**
 * Exactly 64 hex digits in lower case. With one spelling per identity, actor ids can be compared
 * as plain strings.
 */
const IDENTITY = /^[0-9a-f]{64}$/;

/**
 * Not blank, at most 256 UTF-16 units and without control characters.
 */
const isName = (value: unknown): value is string =>
  typeof value === 'string' && value.trim() !== '' && value.length <= 256 && !hasControlChars(value);

/**
 * Looks only whether the functions exist. None is called, so a guard whose access has ended still
 * passes here.
 */
const hasOperations = (value: unknown, ...names: string[]) =>
  isRecord(value) && names.every((name) => typeof value[name] === 'function');

/** The paired device, the conversation shared with it, and at which of their epochs. */
const isPairedShare = (value: unknown): value is object =>
  isRecord(value) &&
  Object.keys(value).length > 0 &&
  Object.values(value).every((part) => isName(part) || isPositiveSafeInteger(part));

/**
 * Share and guard count together. Either one alone is no pairing.
 */
const isPairing = (share: unknown, guard: unknown): boolean =>
  isPairedShare(share) && hasOperations(guard, 'isCurrent', 'refreshCurrent');

/**
 * Epochs start at 1, so a binding with routeEpoch 0 is turned down.
 */
const isBridgeBinding = (value: unknown): value is BridgeBinding =>
  isRecord(value) &&
  [value['bridgeId'], value['routeId'], value['scope']].every(isName) &&
  [value['bridgeEpoch'], value['routeEpoch']].every(isPositiveSafeInteger);

/**
 * One code covers every failure, be it null, an unknown kind or a malformed identity.
 */
export function assertConversationActor(value: unknown): asserts value is ConversationActor {
  if (!isRecord(value) || !isActor(value)) throw new CodedError('conversation-command-actor-unsupported');
}

function isActor({ kind, actorId, ...more }: Record<string, unknown>): boolean {
  // The pattern is tested on what follows the prefix and is anchored at both ends, so "tailnet:"
  // needs precisely 64 digits after it and nothing more.
  const hasIdentity = (prefix: string) =>
    typeof actorId === 'string' && actorId.startsWith(prefix) && IDENTITY.test(actorId.slice(prefix.length));
  switch (kind) {
    case 'desktop-owner':
      return actorId === 'desktop-local';
    case 'external-surface':
      return actorId === 'loopback-local';
    case 'tailnet-controller': {
      const { pairedShare, pairedShareGuard } = more;
      // A device may come without a pairing, but then both fields have to be absent. If one is
      // set, the check for a full pairing applies and fails.
      const isUnpaired = pairedShare === undefined && pairedShareGuard === undefined;
      return hasIdentity('tailnet:') && (isUnpaired || isPairing(pairedShare, pairedShareGuard));
    }
    case 'platform-bridge':
      return (
        hasIdentity('bridge:') &&
        isBridgeBinding(more['bridgeBinding']) &&
        hasOperations(more['bridgeGuard'] as BridgeGuard, 'isCurrent')
      );
    default:
      return false;
  }
}

export function createTailnetControllerActor(
  identity: string,
  pairing?: { pairedShare: object; pairedShareGuard: PairedShareGuard },
): ConversationActor {
  // The type is checked as well because a regular expression turns its argument into a string: an
  // array holding one valid identity would match.
  if (typeof identity !== 'string' || !IDENTITY.test(identity)) {
    throw new CodedError('tailnet-controller-identity-invalid');
  }
  const actor = { kind: 'tailnet-controller', actorId: `tailnet:${identity}` } as const;
  if (!pairing) return Object.freeze(actor);
  const { pairedShare, pairedShareGuard } = pairing;
  if (!isPairing(pairedShare, pairedShareGuard)) throw new CodedError('tailnet-paired-share-invalid');
  // The share is copied before it is frozen, so the caller's object stays as it was and later
  // changes to it don't reach the actor. A shallow copy is enough, since the check allows just
  // strings and numbers as parts. The guard is passed on as the same object, because it has to
  // answer for the present state.
  return Object.freeze({ ...actor, pairedShare: Object.freeze({ ...pairedShare }), pairedShareGuard });
}

/** What a turn of this actor acts on. The user at this machine needs no authority of another. */
export function remoteControllerAuthorityOf(actor: ConversationActor): RemoteControllerAuthority | undefined {
  switch (actor.kind) {
    case 'desktop-owner':
    case 'external-surface':
      return undefined;
    case 'tailnet-controller': {
      const { kind, actorId, pairedShare, pairedShareGuard } = actor;
      // Share and guard are added together or left out together, so an unpaired device gets an
      // authority of kind and id alone.
      return Object.freeze({ kind, actorId, ...(pairedShare && { pairedShare, pairedShareGuard }) });
    }
    case 'platform-bridge': {
      const { kind, actorId, bridgeBinding, bridgeGuard } = actor;
      return Object.freeze({ kind, actorId, bridgeBinding, bridgeGuard });
    }
  }
}

/**
 * For the actors of this machine the authority is undefined, which counts as current: their
 * messages pass the same check in the command port.
 */
export const isActorCurrent = (actor: ConversationActor): boolean =>
  isRemoteControllerAuthorityCurrent(remoteControllerAuthorityOf(actor));
