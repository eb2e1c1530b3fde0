/*
 * Registers the chat pane and the question dock as views, together with the services that panes
 * share: document opening, memory fixes and suggested tasks.
 */
import { defineSlots } from '../../shell/slot-lists.ts';
import { ChatPane } from './chat-pane.tsx';
import { DocumentOpenDispatcher } from './documents/document-open-dispatcher.ts';
import { MemoryFixes } from './memory/memory-fixes.ts';
import { QuestionDock } from './questions/question-dock.tsx';
import { defaultSuggestedTasks } from './surroundings/suggested-tasks.tsx';

export default defineSlots({
  services: [
    {
      key: 'chat-pane',
      order: 5,
      create: () => {
        // Offered below under two keys, so both names reach the same dispatcher and its state.
        const documentPanes = new DocumentOpenDispatcher();
        const suggestedTasks = defaultSuggestedTasks;
        return { documentPanes, documentOpen: documentPanes, memoryFixes: new MemoryFixes(), suggestedTasks };
      },
    },
  ],
  chatPane: [{ key: 'chat', order: 10, view: ChatPane }],
  questionDock: [{ key: 'questions', order: 10, view: QuestionDock }],
});
