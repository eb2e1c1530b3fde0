import { useMemo } from 'react';
import { useProjectSelection } from '../sidebar/projects/project-selection.ts';
import type { SearchScope } from './unified-search.ts';

/** The project that the window shows. With all of them it is what holds everywhere. */
export function useSearchScope(): SearchScope {
  const { selectedProject } = useProjectSelection();
  return useMemo(() => {
    if (!selectedProject) return { isDefault: false };
    const { projectRoot, projectName, isDefault } = selectedProject;
    return { projectRoot, projectName, isDefault };
  }, [selectedProject]);
}
