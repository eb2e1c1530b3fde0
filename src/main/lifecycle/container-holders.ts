import { containerHolders } from './shutdown-state.ts';

let releasing: Promise<void> | undefined;

// Lets go of all containers at once. Whoever calls while that runs shares it; a later call tries again.
export function releaseContainerHolders(): Promise<void> {
  releasing ??= releaseAll().finally(() => (releasing = undefined));
  return releasing;
}

async function releaseAll(): Promise<void> {
  const holders = containerHolders();
  const results = await Promise.allSettled(holders.map(async (holder) => holder.release()));
  const errors = results.flatMap((result, index) =>
    result.status === 'fulfilled'
      ? []
      : [
          new Error(`Container holder cleanup is unverified: ${holders[index]?.label}`, {
            cause: result.reason,
          }),
        ],
  );
  if (errors.length > 0) throw new AggregateError(errors, 'Container holder cleanup is unverified');
}
