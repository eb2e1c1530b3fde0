/*
 * Picks the notes that match a window's scope and counts notes for the scopes beside it. The
 * project count covers only the notes shown, while the global and default project counts run over
 * the whole list.
 */
import { projectRootEquals } from '../../shared/project-names.ts';
import type { MemoryEntry, MemoryReadScope } from './contracts.ts';
import { matchesMemoryRead } from './memory-folder.ts';

export interface MemoryPanelCatalog {
  notes: MemoryEntry[];
  scopeCounts: { project: number; global: number; defaultProject: number; defaultProjectApplicable: boolean };
}

/** The notes that a window shows, and how many there are elsewhere. */
export function panelCatalog(
  all: readonly MemoryEntry[],
  scope: MemoryReadScope,
  defaultProjectRoot: string,
): MemoryPanelCatalog {
  const notes = all.filter((entry) => matchesMemoryRead(entry, scope));
  const count = (entries: readonly MemoryEntry[], fits: (entry: MemoryEntry) => boolean) => entries.filter(fits).length;
  // A file without an id is the user's own and not global, even if it names no project; below it
  // counts towards the default project.
  const isGlobal = ({ id, projectRoot }: MemoryEntry) => id !== undefined && projectRoot === undefined;
  return {
    notes,
    scopeCounts: {
      project: count(notes, (entry) => !isGlobal(entry)),
      global: count(all, isGlobal),
      defaultProject: count(all, ({ id, projectRoot }) =>
        projectRoot === undefined ? id === undefined : projectRootEquals(projectRoot, defaultProjectRoot),
      ),
      defaultProjectApplicable: projectRootEquals(scope.projectRoot, defaultProjectRoot),
    },
  };
}
