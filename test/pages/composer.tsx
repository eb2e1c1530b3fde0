// A composer that sends through a real chat, over a fake host whose answers the test decides.
import { useEffect, useState } from 'react';
import { createRoot } from 'react-dom/client';
import '../../src/ui/renderer/theme/theme.css';
import { DEFAULT_SETTINGS } from '../../src/shared/app-settings.ts';
import accessibility from '../../src/ui/renderer/accessibility/accessibility.slot.ts';
import { attachmentNotices } from '../../src/ui/renderer/chat/composer/attachment-notices.ts';
import { composerAttachmentPolicy } from '../../src/ui/renderer/chat/composer/attachment-policy.ts';
import composerSlot from '../../src/ui/renderer/chat/composer/composer.slot.ts';
import { Composer } from '../../src/ui/renderer/chat/composer/composer.tsx';
import { ComposerDraft } from '../../src/ui/renderer/chat/composer/composer-draft.ts';
import { earlierInputs } from '../../src/ui/renderer/chat/composer/input-history.ts';
import { sendDraft } from '../../src/ui/renderer/chat/composer/send-draft.ts';
import { useComposerAttachments } from '../../src/ui/renderer/chat/composer/use-composer-attachments.ts';
import chatState from '../../src/ui/renderer/chat/state/chat-state.slot.ts';
import { useChatState, useChatValue } from '../../src/ui/renderer/chat/state/use-chat-state.ts';
import { requireQorApi } from '../../src/ui/renderer/qor-api.ts';
import { collectSlots } from '../../src/ui/renderer/shell/slot-lists.ts';
import { createWindowServices, WindowServicesContext } from '../../src/ui/renderer/shell/window-services.ts';
import { installFakeHost } from '../fake-host.ts';

/**
 * The only file the fake workspace knows, so a file search gives either this entry or nothing.
 */
const file = { path: '/work/atlas/src/lock.ts', relativePath: 'src/lock.ts', root: '/work/atlas', bytes: 10 };
const { fire, sent } = installFakeHost({
  'qor:chat:send': async ({ input, sendRequestId }) => {
    // An input containing "wait" parks the send until the test calls the global `release`, which
    // this line replaces with the promise's resolver. The slot holds one resolver, so one send can
    // wait at a time. `page` is declared further down, which works because the handler runs only
    // when a send arrives.
    if (input.includes('wait')) await new Promise<void>((resolve) => (page.release = resolve));
    // Checked after the wait, so "wait, then refuse" first hangs and then fails. It returns before
    // any stream event is fired, so a refused input never comes back as a user message.
    if (input.includes('refuse')) return { ok: false, error: 'session-busy' };
    const frame = { type: 'user_message', text: input, messageId: `m${sent.length}`, sessionId: 's1', sendRequestId };
    // The message is echoed and its turn closed before the send itself is answered, and no
    // assistant text comes between. Both events carry the same `streamId`: with three entries in
    // `sent` it is 3, and the message is `m3`.
    fire('qor:chat:stream', { ...frame, origin: 'user-keyboard', chatGroupId: 'main', streamId: sent.length } as never);
    fire('qor:chat:stream', { type: 'done', chatGroupId: 'main', streamId: sent.length } as never);
    return { ok: true };
  },
  'qor:workspace:search-files': (query) => {
    // The query is compared with the absolute path and with case, so "atlas" finds the file
    // although its relative path lacks that word. An empty query finds it too.
    return { ok: true, matches: file.path.includes(query) ? [file] : [], truncated: false };
  },
  'qor:mcp:servers': () => [{ id: 'notes', status: 'connected', registeredTools: ['notes_search'] }],
  'qor:mcp:list-resources': () => [
    { serverId: 'notes', resources: [{ uri: 'https://x.test/', name: 'Web page', hostFetchRefused: true }] },
  ],
  'qor:mcp:list-resource-templates': () => [
    {
      serverId: 'notes',
      resourceTemplates: [{ uriTemplate: 'note://{day}', name: 'Note of a day', variables: ['day'] }],
    },
  ],
  'qor:mcp:attach-resource-template': (_server, _template, { day }) => {
    // The value filled in for `day` comes back in the text and as the uri: "monday" gives "note of
    // monday" and "monday".
    return {
      ok: true,
      attachment: { type: 'text', text: `note of ${day}` },
      truncated: false,
      omittedBlocks: 0,
      uri: day!,
    };
  },
});
/**
 * `page` is `globalThis` itself, so these are globals that a test reads and calls. `showSession`
 * and `release` start as functions that do nothing and are replaced later, one when the chat
 * mounts and the other when a send waits.
 */
const page = Object.assign(globalThis, {
  fire,
  sent,
  warnings: [] as string[],
  sessionId: 's1',
  showSession: (_id: string) => {},
  release: () => {},
});

function Chat() {
  const chat = useChatState('main');
  const api = requireQorApi();
  const [sessionId, setSessionId] = useState('s1');
  // Puts the state setter in the place of the empty `showSession`, so a test can change the
  // session from outside React. `void` keeps the effect from returning the object, which React
  // would take for a cleanup function.
  useEffect(() => void Object.assign(page, { showSession: setSessionId }), []);
  // Made once by the initialiser, so the same draft lives through redraws and through a change of
  // session.
  const [draft] = useState(() => new ComposerDraft());
  // Attachment notices, refused sends and the composer's own warnings all end in this one list, in
  // the order they come.
  const warn = (text: string) => void page.warnings.push(text);
  const attachments = useComposerAttachments('main', draft, {}, attachmentNotices(warn));
  return (
    <Composer
      {...{ chatGroupId: 'main', sessionId, draft, attachments, surface: api }}
      policy={composerAttachmentPolicy({ attachments: [] })}
      disabled={false}
      sendBlocked={false}
      streaming={useChatValue(chat, (state) => state.streaming)}
      hasApiKey
      llmModel="small"
      recallInputs={() => earlierInputs(chat.getSnapshot().entries)}
      commandActions={[]}
      offers={{
        rolePresets: [],
        activePresetId: undefined,
        onSelectPreset() {},
        plugins: [],
        onSelectPlugin() {},
        onRunMcpPrompt() {},
        onRunPluginPrompt() {},
      }}
      slashPickerOpen={false}
      onSlashPickerOpenChange={() => {}}
      onSend={(intent) => void sendDraft(draft, chat, intent, { onRefused: warn })}
      onCancel={() => void chat.stop()}
      onWarning={warn}
    />
  );
}

const { services } = collectSlots([chatState, accessibility, composerSlot]);
/**
 * The api is asked for after `installFakeHost` has run above; keep that order.
 */
const given = { api: requireQorApi(), startSettings: DEFAULT_SETTINGS };
createRoot(document.querySelector('#root')!).render(
  <WindowServicesContext value={createWindowServices(given, services)}>
    <div style={{ position: 'absolute', inset: 'auto 1rem 1rem' }}>
      <Chat />
    </div>
  </WindowServicesContext>,
);
