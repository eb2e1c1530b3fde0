import { type NamedProject, projectQualifiers } from '../../../../shared/project-names.ts';

/** For each project the shortest end of its parent path that no other has. */
export function shortestProjectContexts(projects: readonly NamedProject[]): string[] {
  const plain = projects.map((project) => {
    const projectRoot = project.projectRoot.replaceAll('\\', '/').replace(/\/+$/, '') || '/';
    return { ...project, projectRoot };
  });
  return projectQualifiers(plain);
}
