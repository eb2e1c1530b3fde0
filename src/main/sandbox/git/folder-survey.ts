import { Worker } from 'node:worker_threads';

// Where repositories lie below a folder, asked before and after each confined command. A thread of its own keeps what it
// listed and lists only folders that changed since, so a large project costs one look at each folder and holds up nobody.

export interface FolderSurvey {
  /** Every `.git`, whatever it is. */
  readonly markers: readonly string[];
  /** Folders that git takes for a repository as they stand. */
  readonly bare: readonly string[];
  /** Folders of this user that cannot be listed. */
  readonly closed: readonly string[];
  /** Not when there was more than the budget allows. */
  readonly isComplete: boolean;
}

/** Entries below one folder. */
export const GIT_DISCOVERY_ENTRY_BUDGET = 1_000_000;
/** Looked at, but not what lies deeper in them: packages that others wrote, in thousands of folders. */
const SKIPPED_DIRECTORY_NAMES = ['node_modules', '.venv', 'target'];

interface Question {
  readonly id: number;
  readonly root: string;
  readonly budget: number;
  readonly skipped: readonly string[];
}

type Answer = { readonly id: number } & ({ readonly survey: FolderSurvey } | { readonly failure: string });

/** This is what the thread runs. It reaches it as text, so it names nothing outside itself. */
function answerSurveys(): void {
  const { lstatSync, readdirSync } = process.getBuiltinModule('node:fs');
  const { parentPort } = process.getBuiltinModule('node:worker_threads');
  interface Folder {
    inode: number;
    changed: number;
    listed: number;
    entries: number;
    folders: string[];
    marker: string | undefined;
    isBare: boolean;
  }
  // Two changes within one tick of the file system's clock look like one.
  const tickMs = 50;
  const keptRoots = 8;
  const trees = new Map<string, Map<string, Folder>>();
  const me = process.getuid?.();

  const list = (path: string, inode: number, changed: number, isSkipped: boolean): Folder => {
    const listed = Date.now();
    const entries = readdirSync(path, { withFileTypes: true });
    const names = new Set<string>();
    const folders: string[] = [];
    for (const entry of entries) {
      const { name } = entry;
      if (name === '.git' || name === 'HEAD' || name === 'objects' || name === 'refs' || name === 'commondir') {
        names.add(name);
      }
      if (!isSkipped && name !== '.git' && entry.isDirectory()) folders.push(`${path}/${name}`);
    }
    return {
      ...{ inode, changed, listed, folders, entries: entries.length },
      marker: names.has('.git') ? `${path}/.git` : undefined,
      isBare: names.has('HEAD') && (names.has('commondir') || (names.has('objects') && names.has('refs'))),
    };
  };

  const survey = ({ root, budget, skipped }: Question): FolderSurvey => {
    const before = trees.get(root);
    const tree = new Map<string, Folder>();
    const found = { markers: [] as string[], bare: [] as string[], closed: [] as string[] };
    const queue = [root];
    let left = budget;
    for (const path of queue) {
      let owner: number | undefined;
      try {
        const status = lstatSync(path, { throwIfNoEntry: false });
        if (!status?.isDirectory()) continue;
        owner = status.uid;
        const { ino, ctimeMs } = status;
        let folder = before?.get(path);
        if (folder?.inode !== ino || folder.changed !== ctimeMs || ctimeMs > folder.listed - tickMs) {
          const isSkipped = path !== root && skipped.includes(path.slice(path.lastIndexOf('/') + 1));
          folder = list(path, ino, ctimeMs, isSkipped);
        }
        tree.set(path, folder);
        left -= folder.entries;
        if (folder.marker !== undefined) found.markers.push(folder.marker);
        if (folder.isBare) found.bare.push(path);
        for (const each of folder.folders) queue.push(each);
      } catch (error) {
        const { code } = error as NodeJS.ErrnoException;
        if (code === 'ENOENT' || code === 'ENOTDIR') continue;
        // What another user keeps closed, a command of ours cannot change either.
        if (owner === undefined || owner === me) found.closed.push(path);
      }
      if (left < 0) break;
    }
    trees.delete(root);
    trees.set(root, tree);
    if (trees.size > keptRoots) trees.delete(trees.keys().next().value!);
    return { ...found, isComplete: left >= 0 };
  };

  parentPort!.on('message', (question: Question) => {
    try {
      parentPort!.postMessage({ id: question.id, survey: survey(question) });
    } catch (error) {
      parentPort!.postMessage({ id: question.id, failure: String(error) });
    }
  });
}

export class FolderSurveyor {
  readonly #open = new Map<number, PromiseWithResolvers<FolderSurvey>>();
  #worker: Worker | undefined;
  #count = 0;

  /** Of a physical folder. */
  survey(root: string, budget = GIT_DISCOVERY_ENTRY_BUDGET): Promise<FolderSurvey> {
    const worker = (this.#worker ??= this.#start());
    const id = (this.#count += 1);
    const answer = Promise.withResolvers<FolderSurvey>();
    this.#open.set(id, answer);
    worker.ref();
    const question: Question = { id, root, budget, skipped: SKIPPED_DIRECTORY_NAMES };
    worker.postMessage(question);
    return answer.promise;
  }

  async stop(): Promise<void> {
    const worker = this.#worker;
    this.#worker = undefined;
    await worker?.terminate();
  }

  #start(): Worker {
    const worker = new Worker(`(${answerSurveys.toString()})()`, { eval: true, name: 'qor-folders', execArgv: [] });
    worker.on('message', (answer: Answer) => {
      const question = this.#open.get(answer.id);
      this.#open.delete(answer.id);
      if (this.#open.size === 0) worker.unref(); // alone it keeps nobody running
      if ('survey' in answer) question?.resolve(answer.survey);
      else question?.reject(new Error(`Folders could not be surveyed: ${answer.failure}`));
    });
    const ended = (error: Error) => {
      if (this.#worker === worker) this.#worker = undefined;
      for (const question of this.#open.values()) question.reject(error);
      this.#open.clear();
    };
    worker.on('error', ended);
    worker.on('exit', () => ended(new Error('The thread that surveys folders has ended.')));
    return worker;
  }
}
