import { defineSlots } from '../../shell/slot-lists.ts';
import { ChatPane } from './chat-pane.tsx';

export default defineSlots({ chatPane: [{ key: 'chat', order: 10, view: ChatPane }] });
