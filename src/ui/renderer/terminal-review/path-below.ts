/** A path as it reads from a folder: whole, when it lies elsewhere. */
export function pathBelow(folder: string, path: string): string {
  const starts = /[/\\]$/.test(folder) ? [folder] : [`${folder}/`, `${folder}\\`];
  const start = starts.find((prefix) => path.startsWith(prefix));
  return start ? path.slice(start.length) : path;
}
