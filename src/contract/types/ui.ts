// Channels of native menus. The choice comes back as an event that names the request.
import type { UI } from '../../shared/ipc-channels.ts';
import type { IpcResult } from '../ipc-result.ts';

export interface NativeContextMenuRequest {
  /**
   * Comes back in the event of the choice, so answers to two menus asked for in a row can be told
   * apart.
   */
  requestId: string;
  kind: string;
  commands: string[];
  x: number;
  y: number;
}

export interface DynamicMenuItem {
  /**
   * The event of a choice must carry an id, so an item without one, such as a mere parent of a
   * submenu, has nothing to report.
   */
  id?: string;
  label: string;
  sublabel?: string;
  accelerator?: string;
  enabled?: boolean;
  checked?: boolean;
  submenu?: DynamicMenuItem[];
}

export interface DynamicMenuRequest {
  requestId: string;
  x: number;
  y: number;
  sections: { items: DynamicMenuItem[] }[];
}

declare module '../channel-map.ts' {
  interface RequestMap {
    [UI.nativeContextMenu]: { args: [request: NativeContextMenuRequest]; answer: IpcResult };
    [UI.dynamicMenu]: { args: [request: DynamicMenuRequest]; answer: IpcResult };
  }
  interface EventMap {
    [UI.nativeContextAction]: { requestId: string; command: string };
    [UI.dynamicMenuAction]: { requestId: string; id: string };
  }
}
