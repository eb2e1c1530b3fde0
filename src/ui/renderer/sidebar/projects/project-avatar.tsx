/*
 * Draws a project's square: initials for an ordinary project, an icon for the default one or for
 * all projects together. It is hidden from assistive technology, so the name must also stand
 * beside it as text.
 */
import { cn } from '../../kit/class-names.ts';
import { Icon } from '../../kit/icon.tsx';
import { projectInitials } from './project-slug.ts';

interface ProjectAvatarProps {
  /** None stands for all projects. */
  project?: { isDefault: boolean } | undefined;
  name: string;
  size?: 'sm' | 'md';
}

const sizes = { sm: 'size-5 text-[0.6rem]', md: 'size-7 text-meta' } as const;

// The small square that stands for a project beside its name.
export function ProjectAvatar({ project, name, size = 'sm' }: ProjectAvatarProps) {
  // No project gives the 'layers' icon and the default project the 'home' icon; both are muted,
  // and the name is then not used.
  const plain = !project || project.isDefault;
  return (
    <span
      aria-hidden="true"
      className={cn(
        'inline-flex shrink-0 items-center justify-center rounded-code leading-none font-semibold',
        'bg-muted',
        plain ? 'text-muted-foreground' : 'text-foreground',
        sizes[size],
      )}
    >
      {plain ? (
        <Icon name={project ? 'home' : 'layers'} className={size === 'sm' ? 'size-3!' : 'size-4!'} />
      ) : (
        projectInitials(name)
      )}
    </span>
  );
}
