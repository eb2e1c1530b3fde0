import { useSyncExternalStore } from 'react';
import { Emitter } from '../../../../../shared/event.ts';
import { useWindowService } from '../../../shell/window-services.ts';

export interface FixedMemory {
  title: string;
  content: string;
}

declare module '../../../shell/window-services.ts' {
  interface WindowServices {
    memoryFixes: MemoryFixes;
  }
}

// The note that the user corrects in a chat. Whoever shows notes starts it; the next message of the pane says what is wrong.
export class MemoryFixes {
  readonly #changed = new Emitter<void>();
  #fixes: ReadonlyMap<string, FixedMemory> = new Map();

  readonly subscribe = this.#changed.event;
  readonly get = (chatGroupId: string): FixedMemory | undefined => this.#fixes.get(chatGroupId);

  readonly set = (chatGroupId: string, memory: FixedMemory | undefined): void => {
    const fixes = new Map(this.#fixes);
    if (memory) fixes.set(chatGroupId, memory);
    else fixes.delete(chatGroupId);
    this.#fixes = fixes;
    this.#changed.fire();
  };
}

export function useMemoryFix(chatGroupId: string): FixedMemory | undefined {
  const fixes = useWindowService('memoryFixes');
  return useSyncExternalStore(fixes.subscribe, () => fixes.get(chatGroupId));
}
