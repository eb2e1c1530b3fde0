/*
 * Drives the whole models page through clicks and typed input, with made-up answers in place of
 * the host's. The first test follows a key from refusal to acceptance and on to the picked model;
 * the second adds a provider from the long list and opens one whose server is silent. The helpers
 * wrap each step, so that the answers have reached the page before the next look at it.
 */
import { act, cleanup, fireEvent, screen, within } from '@testing-library/react';
import assert from 'node:assert/strict';
import { afterEach, test } from 'node:test';
import { installModelCatalog } from '../../../../shared/models/catalog.ts';
import { renderPage } from '../settings.fixture.tsx';
import LlmTab from './llm-tab.tsx';

afterEach(cleanup);
// An empty catalog, so the results do not hang on facts about real models.
installModelCatalog({ schemaVersion: 1, providers: {} } as never);

const services = { viewNavigation: { handleViewSelect() {} } as never };
/**
 * The async form of act lets pending promises and the renders after them finish; the action's own
 * result is dropped.
 */
const settle = (action: () => unknown) => act(async () => void action());
/**
 * Clicks the first button of the row, which opens it, and returns queries limited to that row.
 */
const openRow = async (id: string) => {
  const row = screen.getByTestId(`connection-row:${id}`);
  await settle(() => fireEvent.click(within(row).getAllByRole('button')[0]!));
  return within(row);
};
const connect = (key: string) =>
  settle(() => {
    // Searched on the whole page, and getBy throws on two matches, so one key field at a time may
    // be open.
    const field = screen.getByLabelText<HTMLInputElement>('API key');
    fireEvent.change(field, { target: { value: key } });
    fireEvent.submit(field.form!);
  });

test('a provider is connected by its key, refuses a wrong one, and answers with the model that was picked', async () => {
  // Plays the key store: what the page saves here decides the later answers.
  const keys = new Map<string, string>();
  const { saved, notices, host } = await renderPage(LlmTab, {
    services,
    answers: {
      'qor:settings:has-api-key': (vendor) => keys.has(vendor!),
      'qor:settings:set-api-key': (vendor, key) => {
        // Saving accepts whatever is typed; a wrong key comes to light when the list of models is
        // asked for and status 401 comes back.
        keys.set(vendor, key);
        return { ok: true };
      },
      'qor:settings:list-llm-models': ({ vendor }) =>
        keys.get(vendor) === 'good'
          ? { ok: true, vendor, endpoint: 'https://a.test/models', models: ['m1', 'm2'], fetchedAt: '2026-03-01' }
          : { ok: false, error: 'model-list-fetch-failed', message: 'HTTP 401', endpoint: '', status: 401 },
    },
  });
  const row = await openRow('claude');
  await connect('wrong');
  row.getByText(/did not accept this key/);
  // The spaces are deliberate: the last stored key is compared with "good" below, so the page must
  // have trimmed it.
  await connect(' good ');
  row.getByText('Connected. Now pick the model that answers you.');
  assert.equal(screen.getByLabelText<HTMLInputElement>('API key').value, '', 'a key does not stay on screen');
  await settle(() => fireEvent.click(row.getByText('m2')));
  // The last saved patch is the one made by picking m2.
  const { provider, vendors } = saved.at(-1)!.llm!;
  assert.deepEqual([provider, (vendors!.claude as { model: string }).model], ['claude', 'm2']);
  assert.match(JSON.stringify(notices.at(-1)), /m2 answers you now/);
  assert.deepEqual(host.argsOf('qor:settings:set-api-key').at(-1), ['claude', 'good']);
  assert.equal(screen.getByTestId('llm-chat-model').textContent, 'Anthropic Claude · m2');
});

test('a provider from the long list joins the others, and a server that is silent says where it was looked for', async () => {
  // Status 0 is neither 401 nor 403, so this failure is not told as a refused key.
  const answers = {
    'qor:settings:list-llm-models': () => ({
      ok: false as const,
      error: 'e',
      message: 'fetch failed',
      endpoint: '',
      status: 0,
    }),
  };
  await renderPage(LlmTab, { services, answers });
  await settle(() => fireEvent.click(screen.getByTestId('vendor-select')));
  await settle(() => fireEvent.click(screen.getByRole('option', { name: 'LiteLLM' })));
  // An assertion in itself: getBy throws if the row has not joined the list.
  screen.getByTestId('connection-row:litellm');
  const row = await openRow('lmstudio');
  row.getByText('LM Studio does not answer at http://127.0.0.1:1234/v1. Start it, or type the address where it runs.');
});
