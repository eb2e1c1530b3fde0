// One workspace folder can be spelt in several ways, and several folders can carry one name.
export interface NamedProject {
  projectName: string;
  projectRoot: string;
  isDefault: boolean;
}

interface Member {
  project: NamedProject;
  parents: string[];
  /** How many parents the qualifier shows; past the last one it shows the whole root. */
  shown: number;
}

export function projectBasename(root: string): string {
  return (
    root
      .replace(/[/\\]+$/, '')
      .split(/[/\\]/)
      .at(-1) || root
  );
}

/** What two spellings of one root have in common. Windows roots ignore letter case. */
export function projectRootKey(root: string | null | undefined): string | undefined {
  const given = root?.trim();
  if (!given) return undefined;
  const key = stripTrailingSlashes(given.replaceAll('\\', '/')) || '/';
  const windows = given.includes('\\') || /^[a-z]:(?:\/|$)/i.test(key) || /^\/\/[^/]+\/[^/]+/.test(key);
  return windows ? key.toLowerCase() : key;
}

export function projectRootEquals(a: string | null | undefined, b: string | null | undefined): boolean {
  const key = projectRootKey(a);
  return key !== undefined && key === projectRootKey(b);
}

/** Projects of one name are told apart by as many of their parent folders as it takes. */
export function disambiguateProjectNames<P extends NamedProject>(projects: readonly P[]): P[] {
  const names = new Map<string, string>();
  const candidates = projects.filter((project) => !project.isDefault);
  for (const group of Map.groupBy(candidates, (project) => project.projectName).values()) {
    if (group.length < 2) continue;
    for (const member of qualify(group)) {
      const key = projectRootKey(member.project.projectRoot);
      if (key !== undefined) names.set(key, `${member.project.projectName} — ${qualifier(member)}`);
    }
  }
  return projects.map((project) => {
    const projectName = names.get(projectRootKey(project.projectRoot) ?? '');
    return projectName === undefined ? project : { ...project, projectName };
  });
}

/** For each project as many of its parent folders as tell it apart from the others, at least one. */
export const projectQualifiers = (projects: readonly NamedProject[]): string[] => qualify(projects).map(qualifier);

function qualify(group: readonly NamedProject[]): Member[] {
  const members = group.map((project) => ({ project, parents: parentParts(project.projectRoot), shown: 1 }));
  for (let changed = true; changed;) {
    changed = false;
    for (const alike of Map.groupBy(members, qualifier).values()) {
      if (alike.length < 2) continue;
      for (const member of alike) {
        if (member.shown > member.parents.length) continue;
        member.shown += 1;
        changed = true;
      }
    }
  }
  return members;
}

function qualifier({ project, parents, shown }: Member): string {
  return shown > parents.length ? project.projectRoot : parents.slice(-shown).join('/');
}

function parentParts(root: string): string[] {
  const path = stripTrailingSlashes(root.replaceAll('\\', '/'));
  const slash = path.lastIndexOf('/');
  if (slash === -1) return [];
  return slash === 0 ? ['/'] : path.slice(0, slash).split('/').filter(Boolean);
}

function stripTrailingSlashes(path: string): string {
  return path.replace(/\/+$/, '');
}
