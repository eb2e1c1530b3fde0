/*
 * Answers requests about two documents in the home: the agents document and the user's custom one.
 * A new packaged version waits as a marker, which can be read, applied, or settled so that the
 * user's text stays. Merging takes two requests: the first has the service produce a merged text
 * and keep it, the second puts it in place of the text that the window says it has seen. Applying
 * goes through `replace`, which fails if the document has changed meanwhile, while `customUpdate`
 * writes outright.
 */
import { CHANNELS } from '../../../contract/channels.ts';
import type { IpcFailure, IpcResult } from '../../../contract/ipc-result.ts';
import { errorMessageOf } from '../../../shared/error-message.ts';
import type { HomeDocsSettings } from '../../../shared/settings/choices.ts';
import type { AgentsDocMergeService } from '../../conversation/prompt/agents-doc-merge.ts';
import { displayPath } from '../../home/display-path.ts';
import { type HomeDocument, homeDocument } from '../../home/documents/home-document.ts';
import { isPackagedAgentsDocument } from '../../home/documents/packaged-documents.ts';
import { AGENTS_CUSTOM_DOC_NAME, AGENTS_DOC_NAME } from '../../home/qor-home.ts';
import {
  listHomeDocUpgradeMarkers,
  readHomeDocUpgradeMarker,
  readLiveHomeDocument,
  settleHomeDocUpgradeMarker,
} from '../../home/documents/upgrade-markers.ts';
import { createLogger } from '../../logging/logger.ts';
import type { Ipc } from '../handle.ts';

const log = createLogger('home');

/**
 * Compared with a string's `length`, so it counts UTF-16 units and not bytes: 1,048,576 are
 * accepted, one more is refused.
 */
const MAX_DOCUMENT_CHARS = 1024 * 1024;

/**
 * Without the merge service, running or applying a merge is refused and the rest still works.
 * Without the audit logger, `record` does nothing.
 */
interface HomeDocsNeeds extends Pick<Ipc, 'handle'> {
  readonly settingsService: { get(section: 'homeDocs'): Readonly<HomeDocsSettings> };
  readonly agentsDocMergeService?: AgentsDocMergeService;
  readonly auditLogger?: { log(row: object): unknown };
}

const refuse = (error: string): IpcFailure => ({ ok: false, error });

/** What the application tells agents, what the user tells them, and how a new version of the first meets the second. */
export function registerHomeDocsIpc(context: HomeDocsNeeds): void {
  const { handle, settingsService, agentsDocMergeService: merges } = context;
  const { homeDocs } = CHANNELS;
  const agents = homeDocument(AGENTS_DOC_NAME);
  const custom = homeDocument(AGENTS_CUSTOM_DOC_NAME);
  /** With it the agents document is the application's own, and the user writes into the other one. */
  const keepsLatest = () => settingsService.get('homeDocs').keepLatest;
  // A function and not a constant, so that a change of the setting counts from the next request
  // on.
  const usersDocument = () => (keepsLatest() ? custom : agents);
  // Looks the marker up in the current list, so it is false as well for one that has been settled
  // since.
  const isForAgents = (markerPath: string) =>
    listHomeDocUpgradeMarkers().some((marker) => marker.markerPath === markerPath && marker.sourcePath === agents.path);

  // The path is written in its display form and left out where an action has no marker, as when a
  // merge is applied.
  const record = (action: string, markerPath?: string, details: object = {}) =>
    context.auditLogger?.log({
      timestamp: new Date().toISOString(),
      sessionId: 'home-docs',
      type: 'home-docs',
      input: JSON.stringify({ action, ...(markerPath && { markerPath: displayPath(markerPath) }), ...details }),
    });

  // `mergedContent` is null both when there is no merge service and when no merged text is
  // waiting.
  handle(homeDocs.upgradeMarkersList, {}, async () => ({
    agentsDisplayPath: displayPath(agents.path),
    customDisplayPath: displayPath(custom.path),
    markers: listHomeDocUpgradeMarkers().map(({ markerPath, sourcePath }) => ({
      markerPath,
      sourcePath,
      markerDisplayPath: displayPath(markerPath),
      sourceDisplayPath: displayPath(sourcePath),
      actionable: sourcePath === agents.path,
    })),
    mergedContent: (await merges?.readMerged()) ?? null,
  }));

  handle(homeDocs.markerRead, {}, (_sender, markerPath) => {
    const content = readMarker(markerPath);
    // A string is the marker's text and an object is a refusal. Testing the type instead of
    // truthiness lets an empty marker count as content.
    return typeof content === 'string' ? { ok: true, content, live: readLiveHomeDocument(markerPath) ?? '' } : content;
  });

  handle(homeDocs.packagedApply, {}, async (_sender, markerPath) => {
    const content = readMarker(markerPath);
    if (typeof content !== 'string') return content;
    // The marker exists but belongs to another document, such as a skill; those can be read or
    // settled here, not applied.
    if (!isForAgents(markerPath)) return refuse('unsupported-upgrade-target');
    try {
      const current = agents.read();
      const keepLatest = keepsLatest();
      // The old text is set aside only if the user has a separate document for it, it is not
      // blank, and it is not a text the application shipped. With `keepLatest` off the new version
      // simply replaces it.
      const movedToCustom = keepLatest && current.trim() !== '' && !isPackagedAgentsDocument(current);
      // Comes before the replacement, so the user's text is on disk in one of the two documents at
      // each moment. If the replacement then fails, a retry does not add it twice, because `addTo`
      // finds it there.
      if (movedToCustom) await addTo(custom, current);
      // Gives up if the document no longer holds the text that was read above; otherwise an edit
      // made while `addTo` was waiting would be lost.
      if (!(await agents.replace(current, content))) throw new Error('the document has just been edited');
      // Settled last: after a failure the marker is still there and the user can apply it again.
      settleHomeDocUpgradeMarker(markerPath);
      record('apply-packaged', markerPath, { keepLatest, movedToCustom });
      return { ok: true, movedToCustom };
    } catch (error) {
      log.warn('apply packaged doc failed: %s', errorMessageOf(error));
      return refuse('home-doc-apply-failed');
    }
  });

  handle(homeDocs.markerKeepMine, {}, (_sender, markerPath): IpcResult => {
    if (typeof markerPath !== 'string') return refuse('invalid-marker-path');
    // Settling doubles as the check that the marker is known, so there is no gap between the two.
    if (!settleHomeDocUpgradeMarker(markerPath)) return refuse('unknown-upgrade-marker');
    record('keep-mine', markerPath);
    return { ok: true };
  });

  handle(homeDocs.customGet, {}, () => custom.read());
  handle(homeDocs.customUpdate, {}, async (_sender, content) => {
    if (typeof content !== 'string' || content.length > MAX_DOCUMENT_CHARS) return refuse('invalid-content');
    await custom.write(content);
    return { ok: true };
  });

  handle(homeDocs.mergeRun, {}, async (_sender, markerPath) => {
    if (!merges) return refuse('agents-doc-merge-unavailable');
    // Without a marker the agents document itself is the packaged side of the merge.
    const packaged = markerPath === undefined ? agents.read() : readMarker(markerPath);
    if (typeof packaged !== 'string') return packaged;
    if (markerPath !== undefined && !isForAgents(markerPath)) return refuse('unknown-upgrade-marker');
    const own = usersDocument().read();
    // With `keepLatest` off and no marker, both sides are the agents document, so this refuses.
    if (own.trim() === '' || own === packaged) return refuse('nothing-to-merge');
    try {
      const { content, mergedAt, sources } = await merges.merge({ packaged, custom: own });
      record('merge', markerPath, { keepLatest: keepsLatest(), sources });
      return { ok: true, content, mergedAt, sources };
    } catch (error) {
      log.warn('agent-context merge failed: %s', errorMessageOf(error));
      return refuse('agents-doc-merge-failed');
    }
  });

  handle(homeDocs.mergeApply, {}, async (_sender, expected) => {
    if (!merges) return refuse('agents-doc-merge-unavailable');
    if (typeof expected !== 'string') return refuse('invalid-content');
    const merged = await merges.readMerged();
    if (merged === null) return refuse('no-merge-artifact');
    // `expected` is the text the window showed. If the document has changed since, nothing is
    // written.
    if (!(await usersDocument().replace(expected, merged))) return refuse('agents-doc-changed');
    // Dropped after the write has succeeded; a refused apply keeps the merged text for another
    // try.
    await merges.discardMerged();
    record('apply-merged', undefined, { keepLatest: keepsLatest() });
    return { ok: true };
  });

  handle(homeDocs.mergeDiscard, {}, async () => {
    await merges?.discardMerged();
    return { ok: true };
  });
}

/**
 * Gives the marker's text or a refusal. `??` keeps an empty text from being taken for an unknown
 * marker.
 */
function readMarker(markerPath: unknown): string | IpcFailure {
  if (typeof markerPath !== 'string') return refuse('invalid-marker-path');
  return readHomeDocUpgradeMarker(markerPath) ?? refuse('unknown-upgrade-marker');
}

/** What the user wrote there before stays. */
async function addTo(document: HomeDocument, text: string): Promise<void> {
  // When `replace` fails because someone wrote in between, the document is read again and the
  // addition worked out anew, so that their text is kept.
  for (;;) {
    const before = document.read();
    // Found anywhere in the document counts as present: 'My rule 2' is not added to 'My rule
    // 2\nand 3'.
    if (before.includes(text.trim())) return;
    const next = before.trim() === '' ? text : `${before.trimEnd()}\n\n${text}`;
    if (await document.replace(before, next)) return;
  }
}
