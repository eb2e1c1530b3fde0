/*
 * Runs the headless program against a local model server whose address it is given only under a
 * host name that cannot be resolved. An answer therefore shows that the request went through the
 * proxy named in the environment.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { startModelServer } from '../../../test/model-server/model-server.ts';
import { startProxyServer } from '../permissions/network/upstream-proxy/proxy-server.fixture.ts';
import { headlessHome, startHeadless } from './headless-process.fixture.ts';

test('a model that only the proxy of the environment can find answers', async (t) => {
  const server = await startModelServer({ script: { text: 'Hello from outside.' } });
  t.after(() => server.close());
  const proxy = await startProxyServer(t, { password: 'pw', target: server.port });
  const home = headlessHome(t);
  // Exchanges host and port but keeps the path. Names under `.invalid` are reserved and never
  // resolve.
  const baseUrl = server.baseUrl('openai-chat').replace(/\/\/[^/]+/, '//models.invalid:11434');
  home.setModel(server, { llm: { provider: 'ollama', vendors: { ollama: { model: 'test-model', baseUrl } } } });
  // Set after the home's own variables, so that these two win. `NO_PROXY` names another host,
  // which must not exempt the model.
  home.environment = {
    ...home.environment,
    HTTP_PROXY: proxy.url.replace('//', '//me:pw@'),
    NO_PROXY: 'other.invalid',
  };
  const { code, stdout, stderr } = await startHeadless(home, ['--exec=Greet me', '--exec-output=json']).ended;
  assert.equal(code, 0, stderr + stdout);
  assert.equal((JSON.parse(stdout) as { text: string }).text, 'Hello from outside.');
  // The full URL in the request line is the form that a client sends to a proxy. With the `m`
  // flag, one line among those seen is enough.
  assert.match(proxy.seen.join('\n'), /^POST http:\/\/models\.invalid:11434\/v1\/chat\/completions$/m);
});
