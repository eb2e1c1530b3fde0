// What users have given to pages in this run. The copies go with the pages, and at the latest with the program.
interface Upload {
  release(): Promise<void>;
}

const live = new Set<Upload>();
let isEnding = false;

export const liveUploads = {
  add: (upload: Upload): void => void live.add(upload),
  delete: (upload: Upload): void => void live.delete(upload),
  /** None begins any more. */
  get areEnding(): boolean {
    return isEnding;
  },
};

export async function disposeBrowserUploads(): Promise<void> {
  isEnding = true;
  const ends = await Promise.allSettled([...live].map((upload) => upload.release()));
  const failed = ends.find(({ status }) => status === 'rejected');
  if (failed?.status === 'rejected') throw failed.reason;
}
