/*
 * Replaces nothing in a message but appends a fenced block with the changes that its file
 * references point to. The excerpts are built from a first review; then the agent's read tool runs
 * for each reference, and the review is repeated. `ReferencedChanges` keeps the state of the
 * session from its construction and a fingerprint of the first review, and later steps have to
 * match both. Any mismatch rejects the message as a whole, so no partly expanded input comes back.
 */
import { randomUUID } from 'node:crypto';
import { stat } from 'node:fs/promises';
import { resolve } from 'node:path';
import type { TurnReview } from '../../../contract/types/chat.ts';
import type { InputOrigin } from '../../../shared/chat-origin.ts';
import { CodedError } from '../../../shared/coded-error.ts';
import { FILE_REFERENCE_LIMITS, type FileReference, parseFileReferences } from '../../../shared/file-references.ts';
import { type FileIdentity, sameFileIdentity } from '../../files/file-identity.ts';
import type { ChatAttachment, ToolExecuteOptions } from '../contracts.ts';
import type { ConversationLoop } from '../conversation-loop.ts';
import { checkAttachmentSlots } from './attachment-slots.ts';
import { textLengthOf } from './attachments.ts';
import { buildExcerpt, contextBlock, excerptBudget, hunksOf } from './file-reference-excerpt.ts';
import { latestTurnId } from './latest-turn.ts';

declare module '../contracts.ts' {
  interface ConversationLoopDeps {
    /**
     * Without this function a message with references is refused as stale, since there is no
     * review to build on.
     */
    reviewTurnChanges?: ReviewTurnChanges;
    /** What the file tools have read in a session, so that nobody changes what the agent has not seen. */
    fileReadEvidence?: {
      /**
       * No entry and a null hash both count as not read.
       */
      get(sessionId: string, path: string): Promise<{ sha256: string | null } | undefined>;
      clear(sessionId: string, path: string): Promise<void>;
    };
  }
}

export type ReviewTurnChanges = (
  sessionId: string,
  turnId: string,
  scope: () => { cwd: string; extraAllowedDirectories: string[] },
  options?: { selectedPaths?: string[] },
) => Promise<{ ok: true; review: TurnReview } | { ok: false; error: string }>;

/** Text, context and attached texts of one message together. */
const MAX_INPUT_CHARS = 1_000_000;

const stale = () => new CodedError('file-reference-stale');
const tooLarge = () => new CodedError('file-reference-too-large');

/**
 * A message may point into the changes of the latest turn. The model then gets these changes with it, once the agent has
 * been allowed to read the files and they are what the user saw.
 */
export async function expandFileReferences(
  loop: ConversationLoop,
  input: string,
  inputOrigin: InputOrigin,
  attachments: ChatAttachment[] = [],
  abortSignal?: AbortSignal,
): Promise<{ input: string; displayText?: string }> {
  abortSignal?.throwIfAborted();
  const parsed = parseFileReferences(input);
  // Comes before the check of the origin, so messages without references pass from anywhere. They
  // get no `displayText`.
  if (parsed.length === 0) return { input };
  if (inputOrigin !== 'user-keyboard' && inputOrigin !== 'queue-auto') {
    throw new CodedError('file-reference-origin-restricted');
  }
  checkAttachmentSlots(input, parsed, attachments);
  // Keyed by number: a mark that is repeated three times gives one excerpt and one read, and takes
  // one share of the budget.
  const references = [...new Map(parsed.map(({ n, reference }) => [n, reference])).values()];
  const length = input.length + textLengthOf(attachments);
  if (length > MAX_INPUT_CHARS) throw tooLarge();

  const changes = new ReferencedChanges(loop, references, abortSignal);
  // Review, excerpts and size checks come before the reads, so a message that is too large fails
  // before anybody is asked for permission.
  const review = await changes.read();
  const budget = excerptBudget(references.length);
  const block = contextBlock(
    references.map((reference) => buildExcerpt(reference, hunksOf(review, reference), budget)),
  );
  // The block has a limit of its own, and it also counts towards the limit of the whole message,
  // which could only be checked without it above.
  if (block.length > FILE_REFERENCE_LIMITS.maxContextChars || length + block.length > MAX_INPUT_CHARS) throw tooLarge();

  // One reference after the other, each followed by a new review. Its result is dropped: what
  // counts is that it throws if the changes differ from those in the block.
  for (const reference of references) {
    await changes.verifyReadable(reference, input, inputOrigin);
    await changes.read();
  }
  return { input: input + block, displayText: input };
}

// Reading may wait for the user, and everything can change meanwhile: after each wait it has to be what it was.
class ReferencedChanges {
  readonly #loop: ConversationLoop;
  readonly #references: readonly FileReference[];
  readonly #abortSignal: AbortSignal | undefined;
  /**
   * Set once and never renewed, so each check compares with the beginning and not with the step
   * before.
   */
  readonly #start: ReturnType<typeof standOf>;
  #fingerprint: string | undefined;

  constructor(loop: ConversationLoop, references: readonly FileReference[], abortSignal: AbortSignal | undefined) {
    this.#loop = loop;
    this.#references = references;
    this.#abortSignal = abortSignal;
    this.#start = standOf(loop);
    const { turnId } = this.#start;
    // After this line the turn id is known to be defined, which `turnId!` in `read` relies on.
    if (turnId === undefined || references.some((reference) => reference.turnId !== turnId)) throw stale();
  }

  /** The same as at the first time, or it throws. */
  async read(): Promise<TurnReview> {
    this.#requireCurrent();
    const { sessionId, turnId, cwd } = this.#start;
    // A function, so that directories granted during a read count in the next review.
    const scope = () => ({ cwd, extraAllowedDirectories: this.#loop.getTurnAdditionalDirectories() });
    // Several references may name one file, which is then asked for once. The list is the same on
    // each call, so the reviews can be compared.
    const selectedPaths = [...new Set(this.#references.map(({ path }) => path))];
    const answer = await this.#loop.deps.reviewTurnChanges?.(sessionId, turnId!, scope, { selectedPaths });
    this.#requireCurrent();
    if (!answer?.ok) throw stale();
    const fingerprint = JSON.stringify(answer.review);
    // The first call stores its fingerprint and compares it with itself; later calls meet the
    // stored one. The JSON text is compared, so another order of files or hunks counts as a
    // change.
    if (fingerprint !== (this.#fingerprint ??= fingerprint)) throw stale();
    return answer.review;
  }

  /** Runs the agent's own tool: it asks whoever has to be asked, and notes what it read. */
  async verifyReadable({ path, startLine, endLine }: FileReference, userIntent: string, trustOrigin: InputOrigin) {
    const { deps, toolExecutor } = this.#loop;
    const { sessionId, cwd } = this.#start;
    const file = resolve(cwd, path);
    const identity = await this.#identityOf(file);
    // Otherwise a hash from an earlier read could pass for this one.
    await deps.fileReadEvidence?.clear(sessionId, file);
    const limit = Math.min(endLine - startLine + 1, FILE_REFERENCE_LIMITS.maxDiffLines);
    const [result] = await toolExecutor.executeAll(
      [{ id: randomUUID(), name: 'read_file', input: { path, offset: startLine - 1, limit } }],
      {
        sessionId,
        executionCwd: cwd,
        abortSignal: this.#abortSignal,
        permissionContext: this.#permissions(userIntent, trustOrigin),
      },
    );
    this.#requireCurrent();
    if (!result || result.is_error || result.authorizationRequired) throw new CodedError('file-reference-read-denied');
    const isSame = sameFileIdentity(identity, await this.#identityOf(file));
    const read = await deps.fileReadEvidence?.get(sessionId, file);
    // A result without an error is not enough: the path must still lead to the same file, and the
    // read must have left a hash. Without `fileReadEvidence` each reference ends here.
    if (!isSame || !read?.sha256) {
      throw new CodedError('file-reference-read-unverified');
    }
  }

  async #identityOf(file: string): Promise<FileIdentity> {
    this.#requireCurrent();
    // BigInt keeps large inode numbers and nanosecond times exact. A failed `stat` is held back as
    // undefined, so that an abort or a session that moved on is reported first.
    const identity = await stat(file, { bigint: true }).catch(() => undefined);
    this.#requireCurrent();
    if (!identity) throw stale();
    return identity;
  }

  #permissions(userIntent: string, trustOrigin: InputOrigin): ToolExecuteOptions['permissionContext'] {
    const loop = this.#loop;
    const { headless, approvalSurface } = loop.deps;
    return {
      headless,
      approvalSurface,
      trustOrigin,
      userIntent,
      additionalDirectories: loop.getTurnAdditionalDirectories(),
      // The field above is a snapshot; this function also sees directories that are granted while
      // the tool runs.
      getAdditionalDirectories: () => loop.getTurnAdditionalDirectories(),
      onTurnDirectoryGrant: (directory) => loop.addTurnAdditionalDirectory(directory),
      onSessionDirectoryGrant: (directory) => loop.addSessionAdditionalDirectory(directory),
    };
  }

  /**
   * An abort comes first and throws its own reason, not the stale error.
   */
  #requireCurrent(): void {
    this.#abortSignal?.throwIfAborted();
    const now = standOf(this.#loop);
    const { sessionId, epoch, cwd, turnId } = this.#start;
    if (now.sessionId !== sessionId || now.epoch !== epoch || now.cwd !== cwd || now.turnId !== turnId) throw stale();
  }
}

const standOf = (loop: ConversationLoop) => ({
  sessionId: loop.getSessionId(),
  epoch: loop.getSessionEpoch(),
  cwd: loop.getSessionExecutionCwd(),
  turnId: latestTurnId(loop.getHistory().getMessages()),
});
