import type { RunningTurn } from '../../../contract/types/chat.ts';
import type { ChatStreamFrame } from '../../../shared/chat-stream-frame.ts';

/** Keeps what the open round of a turn has said, for a window that loads in its middle and missed the beginning. */
export class RunningTurnRecorder {
  #turn: RunningTurn | undefined;

  get current(): RunningTurn | undefined {
    return this.#turn;
  }

  note(frame: ChatStreamFrame): void {
    const { streamId } = frame;
    if (streamId === undefined) return; // a compaction by hand, for one, is no turn
    if (frame.type === 'done') {
      this.#turn = undefined;
      return;
    }
    const isOpen = this.#turn?.streamId === streamId && frame.type !== 'assistant_round' && frame.type !== 'error';
    const { text, thought } = isOpen ? this.#turn! : { text: '', thought: '' };
    this.#turn = {
      streamId,
      text: frame.type === 'text_delta' ? text + frame.text : text,
      thought: frame.type === 'reasoning_delta' ? thought + frame.text : thought,
    };
  }
}
