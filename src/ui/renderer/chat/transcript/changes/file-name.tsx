import { cn } from '../../../kit/class-names.ts';

export function splitPath(path: string): { folder: string; name: string } {
  const plain = path.replaceAll('\\', '/');
  const end = plain.lastIndexOf('/') + 1;
  return { folder: plain.slice(0, end), name: plain.slice(end) };
}

/** The name always stays readable; where there is no room, its folder is cut. */
export function PathText({ path, className }: { path: string; className?: string }) {
  const { folder, name } = splitPath(path);
  return (
    <span className={cn('flex min-w-0', className)} title={path}>
      <span className="truncate text-muted-foreground">{folder}</span>
      <span className="max-w-full shrink-0 truncate">{name}</span>
    </span>
  );
}
