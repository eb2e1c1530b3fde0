import { createHash, randomUUID } from 'node:crypto';
import { type BigIntStats, lstatSync, realpathSync, renameSync, writeFileSync } from 'node:fs';
import { basename, dirname, join } from 'node:path';
import { t } from '../../../i18n/runtime.ts';
import { errorMessageOf } from '../../../shared/error-message.ts';
import { sameFileIdentity } from '../../files/file-identity.ts';
import { homeNamespace } from '../../home/home-namespace.ts';
import { PinnedFolder } from '../../home/pinned-folder.ts';
import { createLogger } from '../../logging/logger.ts';

// What a confined command made and git would obey is moved out of the project, never deleted: it may be the user's after all.

const log = createLogger('sandbox');

const NAMESPACE = 'sandbox/quarantine';
/** Where the project lies on another disk, an entry stays beside its place, under a name that means nothing to git. */
const NAME_IN_PLACE = '.qor-quarantined-';

export interface QuarantinedEntry {
  readonly original: string;
  readonly quarantined: string;
}

export class GitQuarantineSlot {
  readonly moved: QuarantinedEntry[] = [];
  readonly #name: string;
  #folder: string | undefined;

  constructor(invocationKey: string) {
    const key = createHash('sha256').update(invocationKey).digest('hex').slice(0, 12);
    this.#name = `${new Date().toISOString().replace(/[:.]/g, '-')}-${key}-${randomUUID().slice(0, 8)}`;
  }

  notice(): string | undefined {
    if (this.moved.length === 0) return undefined;
    const moves = this.moved.map((each) => `${JSON.stringify(each.original)} -> ${JSON.stringify(each.quarantined)}`);
    return t('sandboxPolicy.quarantined', { moves: moves.join('\n'), script: JSON.stringify(this.#script) });
  }

  /** Throws when something that git would obey is still there. */
  async move(path: string): Promise<void> {
    try {
      this.#folder ??= await homeNamespace(NAMESPACE).childDir(this.#name, { exclusive: true });
      const quarantined = this.#rename(path, this.#folder);
      this.moved.push({ original: path, quarantined });
      writeFileSync(this.#script, putBackScript(this.moved), { mode: 0o600 });
      log.warn('Quarantined protected Git entry: %s -> %s', JSON.stringify(path), JSON.stringify(quarantined));
    } catch (error) {
      if (!lstatSync(path, { throwIfNoEntry: false })) {
        return log.warn('Protected Git entry disappeared before quarantine: %s', JSON.stringify(path));
      }
      const reason = errorMessageOf(error);
      throw new Error(t('sandboxPolicy.quarantineFailed', { path: JSON.stringify(path), reason }), { cause: error });
    }
  }

  get #script(): string {
    return join(this.#folder!, 'put-back.sh');
  }

  /** Through open folders: a process that still runs must not lead the move to somewhere else. */
  #rename(path: string, slot: string): string {
    const name = basename(path);
    using from = new PinnedFolder(dirname(path));
    const isInPlace = () =>
      realpathSync(dirname(path)) === dirname(path) && isSame(from.status(), statusOf(dirname(path)));
    if (!isInPlace()) throw new Error('Sandbox quarantine directory identity changed');
    const entry = statusOf(from.pathOf(name));
    const number = this.moved.length + 1;
    const inSlot = `${number}-${name}`;
    using to = new PinnedFolder(slot);
    try {
      renameSync(from.pathOf(name), to.pathOf(inSlot));
      if (!isSame(entry, statusOf(to.pathOf(inSlot)))) throw new Error('Sandbox quarantine entry identity changed');
      return join(slot, inSlot);
    } catch (error) {
      if ((error as NodeJS.ErrnoException).code !== 'EXDEV') throw error;
    }
    const beside = `${NAME_IN_PLACE}${this.#name}-${number}`;
    renameSync(from.pathOf(name), from.pathOf(beside));
    return join(dirname(path), beside);
  }
}

const statusOf = (path: string): BigIntStats => lstatSync(path, { bigint: true });
const isSame = (a: BigIntStats, b: BigIntStats): boolean => sameFileIdentity(a, b);

const quote = (text: string): string => `'${text.replaceAll("'", `'\\''`)}'`;

const putBack = ({ original, quarantined }: QuarantinedEntry): string =>
  `[ -e ${quote(original)} ] || mv ${quote(quarantined)} ${quote(original)}`;

/** For a user whose own work was taken for that of a command. */
const putBackScript = (moved: readonly QuarantinedEntry[]): string =>
  ['#!/bin/sh', ...moved.map(putBack), ''].join('\n');
