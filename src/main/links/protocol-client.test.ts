/*
 * Checks when an application registers itself for links, by changing inputs of one plain Linux
 * installation that is allowed to. Each row of the table becomes one test, and a row without a
 * reason expects registration.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { type ProtocolClientInputs, shouldRegisterProtocolClient } from './protocol-client.ts';

const installed: ProtocolClientInputs = {
  isPackaged: true,
  env: {},
  defaultQorHome: '/home/user/.qor',
  platform: 'linux',
  hasUserDataDirSwitch: false,
  probeWindowsMarker: async () => 'absent',
};

/**
 * Rows with two causes also fix the order of the checks: a home at '/tmp/a' together with the data
 * switch must answer 'isolated-qor-home', because the home is compared first.
 */
const cases: [name: string, changed: Partial<ProtocolClientInputs>, reason?: string][] = [
  ['an installed application', {}],
  ['one whose home is named but usual', { env: { QOR_HOME: '/home/user/.qor/' } }],
  ['one run from source', { isPackaged: false }, 'unpackaged'],
  ['an automated run', { env: { QOR_E2E: '1', NODE_ENV: 'test', QOR_HOME: '/tmp/a' } }, 'e2e-runtime'],
  ['one with a home of its own', { env: { QOR_HOME: '/tmp/a' }, hasUserDataDirSwitch: true }, 'isolated-qor-home'],
  ['one with data of its own', { hasUserDataDirSwitch: true }, 'isolated-user-data-dir'],
  ['Windows without another', { platform: 'win32' }],
  [
    'Windows with one for all',
    { platform: 'win32', probeWindowsMarker: async () => 'present' },
    'nsis-per-machine-install',
  ],
  [
    'Windows that tells nothing',
    { platform: 'win32', probeWindowsMarker: async () => 'unknown' },
    'nsis-marker-unknown',
  ],
];

for (const [name, changed, reason] of cases) {
  test(`${name} ${reason ? 'leaves the links alone' : 'takes the links'}`, async () => {
    // The spread is shallow: an env in a row replaces the empty one whole.
    const decision = await shouldRegisterProtocolClient({ ...installed, ...changed });
    assert.deepEqual(decision, reason ? { register: false, reason } : { register: true });
  });
}
