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
  await Promise.all([...live].map((upload) => upload.release()));
}
