/*
 * Gives two vendors the same address in rough form and a third one that is no address, and expects
 * a single clean host.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { DEFAULT_SETTINGS } from '../../../shared/app-settings.ts';
import { computeDynamicEndpointHosts } from './model-endpoint-hosts.ts';

test('extensions reach the models that the user set up, each host once', () => {
  const { llm, marketplace } = structuredClone(DEFAULT_SETTINGS);
  // Capitals, the final dot, the port and the path must all go.
  const own = { baseUrl: 'https://Models.Example.test.:8443/v1', model: 'a' };
  llm.vendors = {};
  Object.assign(llm.vendors, { ollama: own, 'openai-compatible': own, anthropic: { baseUrl: 'no address' } });
  assert.deepEqual(computeDynamicEndpointHosts({ llm, marketplace }), ['models.example.test']);
});
