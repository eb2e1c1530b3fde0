// Who acts in a tab. An agent does so under a lease, one action at a time; the user takes any tab whenever he likes, and the
// agent waits until he gives it back.
import { parseBrowserSessionActor } from '../../../shared/main-layout.ts';
import type { BrowserControlLease, BrowserSessionActor, BrowserTabRecord } from '../contracts.ts';
import { browserOrigin } from './browser-origin.ts';
import type { PopupAuthorities } from './popup-authorities.ts';
import type { TabRecord } from './tab-record.ts';
import type { TabTable } from './tab-table.ts';

export interface TabControlNeeds {
  readonly tabs: TabTable;
  readonly popups: PopupAuthorities;
  /** The turn in which the present call of a tool runs. */
  readonly currentTurn: () => { readonly sessionId: string; readonly turnId: string } | undefined;
}

/**
 * Throws when parsing yields nothing, so a malformed actor stops an access check or a lease before
 * any record is changed.
 */
export function copyActor(actor: BrowserSessionActor): BrowserSessionActor {
  const copy = parseBrowserSessionActor(actor);
  if (!copy) throw new Error('invalid browser session actor');
  return copy;
}

/**
 * Moves tab records between 'human', 'agent-active' and 'human-paused'. A record's owner is the
 * conversation it belongs to and lasts across actions; its lease stands for one running action.
 * Ending a lease in release, endTurn and resume follows one order: retire its popups while the
 * lease id is still at hand, clear the lease, set the mode, renew the actions and then broadcast,
 * so that the window hears of the finished state.
 */
export class TabControl {
  readonly #needs: TabControlNeeds;
  /** Of turns that ended while their action was still at work. */
  readonly #settling = new Map<string, BrowserControlLease>();
  /**
   * Maps a lease to the turn it was taken in. A lease taken outside a turn of its own session has
   * no entry, and the weak keys let entries go with their leases.
   */
  readonly #turns = new WeakMap<BrowserControlLease, string>();
  /**
   * Who was in control when the user took over, by tab handle. For a tab without an owner, an
   * entry here is what allows resume.
   */
  readonly #pausedControllers = new Map<string, BrowserSessionActor>();
  /**
   * Held by key and not by handle, so forgetting a record does not undo the user's choice. Only
   * resume and releaseWindow remove keys.
   */
  readonly #userOwned = new Set<string>();
  #lastLease = 0;

  constructor(needs: TabControlNeeds) {
    this.#needs = needs;
  }

  isUserOwned = (key: string): boolean => this.#userOwned.has(key);

  /**
   * An unowned tab without a lease is open to every conversation. Callers go on with the returned
   * record, not with the object they passed in.
   */
  assertAccess(tab: BrowserTabRecord, actor: BrowserSessionActor): TabRecord {
    const { sessionId } = copyActor(actor);
    const record = this.#needs.tabs.own(tab);
    if (!record?.isLive) throw new Error('no such live browser tab');
    if (record.owner && record.owner.sessionId !== sessionId)
      throw new Error('this browser tab belongs to another conversation');
    if (record.lease && record.lease.actor.sessionId !== sessionId)
      throw new Error('this browser tab is controlled by another conversation');
    return record;
  }

  acquire(tab: BrowserTabRecord, actor: BrowserSessionActor): BrowserControlLease {
    const record = this.assertAccess(tab, actor);
    // Checked before the lease, because a paused tab may still carry one, and the caller should
    // learn that the user must act.
    if (record.controlMode === 'human-paused')
      throw new Error('browser control is paused; ask the user to resume this tab');
    if (record.lease) throw new Error('another browser action is still controlling this tab');
    // After endTurn the record has no lease although the old action may still be running; this
    // entry keeps a second action out until the first releases.
    if (this.#settling.has(record.handle)) throw new Error('the previous browser action is still settling');
    const lease: BrowserControlLease = Object.freeze({
      id: `browser-lease-${++this.#lastLease}`,
      actor: Object.freeze(copyActor(actor)),
      lifetime: record.owner ? 'owned' : 'borrowed',
    });
    const turn = this.#needs.currentTurn();
    // The turn counts only if it is of the actor's session. With turn 'turn' of session 'other'
    // and an actor of 's', nothing is stored, and endTurn('s', 'turn') leaves the lease alone.
    if (turn?.sessionId === actor.sessionId) this.#turns.set(lease, turn.turnId);
    record.lease = lease;
    record.controlMode = 'agent-active';
    this.#needs.tabs.broadcast(record.windowId);
    return lease;
  }

  release(handle: string, leaseId: string): void {
    // The turn has already ended here, so mode, popups and actions were dealt with then, and only
    // the block on new leases is left to lift.
    if (this.#settling.get(handle)?.id === leaseId) return void this.#settling.delete(handle);
    const record = this.#needs.tabs.get(handle);
    // An unknown handle or an outdated lease id does nothing, so a late release cannot end a newer
    // action.
    if (record?.lease?.id !== leaseId) return;
    this.#needs.popups.retire(record.guest?.id, leaseId);
    record.lease = null;
    // A pause outlasts the release. Otherwise an owned tab stays with its agent and a borrowed one
    // goes back to the user.
    if (record.controlMode !== 'human-paused') record.controlMode = record.owner ? 'agent-active' : 'human';
    record.renewActions('browser control was released');
    this.#needs.tabs.broadcast(record.windowId);
  }

  endTurn(sessionId: string, turnId: string, releaseOwnedTabs: boolean): void {
    const windows = new Set<number>();
    for (const record of this.#needs.tabs.all()) {
      const { lease, owner, controlMode, handle } = record;
      // A leased tab goes by the turn of its lease, whatever releaseOwnedTabs says. Without a
      // lease, only active tabs owned by the session are released, and only when the flag is set.
      const isOfTurn = lease
        ? lease.actor.sessionId === sessionId && this.#turns.get(lease) === turnId
        : releaseOwnedTabs && controlMode === 'agent-active' && owner?.sessionId === sessionId;
      if (controlMode === 'human-paused' || !isOfTurn) continue;
      // Must use the lease read above, since the record's own is cleared below. The owner stays,
      // so the conversation can take the tab again once the action has settled.
      if (lease) this.#settling.set(handle, lease);
      this.#needs.popups.retire(record.guest?.id, lease?.id);
      record.lease = null;
      record.controlMode = 'human';
      record.renewActions('the browser agent turn ended');
      windows.add(record.windowId);
    }
    for (const windowId of windows) this.#needs.tabs.broadcast(windowId);
  }

  pause(tab: BrowserTabRecord, handToUser: boolean): true {
    const record = this.#needs.tabs.own(tab);
    if (!record) return true;
    const { controlMode, handle, key, lease, owner } = record;
    // Both must hold: a paused record whose signal is not aborted goes through the pause again,
    // which renews its actions.
    const isPaused = controlMode === 'human-paused' && record.actions.signal.aborted;
    // The running action's actor comes before the owner. An owned tab counts as the agent's even
    // when its mode is 'human' after a turn.
    const controller = lease?.actor ?? owner;
    const isAgents = controller !== null || controlMode !== 'human';
    // Also every click of the user in a tab of his own comes here.
    if (!handToUser && (isPaused || !isAgents)) return true;
    if (controller) this.#pausedControllers.set(handle, controller);
    if (isAgents) {
      record.controlMode = 'human-paused';
      if (key !== undefined) this.#userOwned.add(key);
    }
    if (handToUser) {
      record.opener = 'user';
      record.agentOrigin = null;
    }
    record.renewActions('browser control is paused; ask the user to resume this tab');
    this.#needs.tabs.broadcast(record.windowId);
    return true;
  }

  resume(tab: BrowserTabRecord | undefined): boolean {
    const record = this.#needs.tabs.own(tab);
    if (record?.controlMode !== 'human-paused') return false;
    // Without an owner or a remembered controller there is nobody to give the tab back to.
    if (!record.owner && !this.#pausedControllers.has(record.handle)) return false;
    const url = record.isLive ? record.guest?.url() : undefined;
    // The user can only give back a live tab with a page on about:blank or at an address with a
    // browser origin; a file address is refused and the tab stays paused.
    if (url === undefined || (url !== 'about:blank' && browserOrigin(url) === null)) return false;
    this.#needs.popups.retire(record.guest?.id, record.lease?.id);
    // The interrupted action loses its lease here, so its own later release finds no match and
    // changes nothing.
    record.lease = null;
    // Nobody but the user would ever end an agent's time in a tab that belongs to no conversation.
    record.controlMode = record.owner ? 'agent-active' : 'human';
    record.controlGeneration++;
    if (record.key !== undefined) this.#userOwned.delete(record.key);
    record.renewActions('browser control was resumed with new authority');
    this.#needs.tabs.broadcast(record.windowId);
    return true;
  }

  /** The tab answers an agent's request, unless the user has taken it meanwhile. */
  give(record: TabRecord, actor: BrowserSessionActor | undefined, url: string): void {
    const isTaken = record.key !== undefined && this.#userOwned.has(record.key);
    const isAgents = actor !== undefined && !isTaken;
    // Set even when the user has taken the tab, so that a later resume has a conversation to
    // return it to.
    record.owner = actor ?? null;
    record.opener = isAgents ? 'agent' : 'user';
    record.agentOrigin = isAgents ? browserOrigin(url) : null;
    if (!actor) record.controlMode = 'human';
    else record.controlMode = isTaken ? 'human-paused' : 'agent-active';
    if (!actor || !isTaken) return;
    this.#pausedControllers.set(record.handle, actor);
    record.renewActions('the user stopped the agent in this tab');
  }

  /** The tab has another page, or none. */
  dropPage(record: TabRecord, reason: string): void {
    this.#needs.popups.retire(record.guest?.id);
    // The old page's action no longer holds up the next one, and its late release finds nothing.
    // Mode and owner are left as they are.
    this.#settling.delete(record.handle);
    record.renewActions(reason);
    record.lease = null;
  }

  /**
   * Leaves the user's claim on the key in place, so a record given later under the same key still
   * starts out paused.
   */
  forget({ handle }: TabRecord): void {
    this.#pausedControllers.delete(handle);
    this.#settling.delete(handle);
  }

  releaseWindow(isOfWindow: (key: string) => boolean): void {
    // Deleting from a Set while iterating over it is well defined: the remaining keys are still
    // visited.
    for (const key of this.#userOwned) if (isOfWindow(key)) this.#userOwned.delete(key);
  }
}
