// A supervisor can lend the host one workload, which then is all that the host works on. What it lent is told here by
// whoever binds it.
export interface BrokeredWorkload {
  readonly cwd: string;
  contains(path: string): boolean;
}

let active: BrokeredWorkload | undefined;

export function bindBrokeredWorkload(workload: BrokeredWorkload): void {
  active = workload;
}

export const activeBrokeredWorkload = (): BrokeredWorkload | undefined => active;
