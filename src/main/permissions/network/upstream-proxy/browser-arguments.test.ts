import assert from 'node:assert/strict';
import { test } from 'node:test';
import { DEFAULT_UPSTREAM_PROXY_SETTINGS } from '../../../../shared/settings/upstream-proxy.ts';
import { proxyArguments } from './browser-arguments.ts';

const manual = { mode: 'manual', manualUrl: 'http://p.corp:81' } as const;
for (const [name, settings, environment, expected] of [
  ['without a proxy', { mode: 'off' }, { HTTP_PROXY: 'e:1' }, ['--no-proxy-server']],
  ['as the system says', {}, {}, []],
  [
    'as the environment says',
    {},
    { http_proxy: 'e:1', HTTPS_PROXY: 'https://u:p@f:2', no_proxy: '.in.test,10.0.0.0/8,::1,*.x' },
    ['--proxy-server=http=http://e:1;https=https://f:2', '--proxy-bypass-list=in.test;*.in.test;10.0.0.0/8;[::1]'],
  ],
  ['as the user says', manual, {}, ['--proxy-server=http://p.corp:81']],
  ['past it everywhere', { ...manual, bypass: '*' }, {}, ['--proxy-server=http://p.corp:81', '--proxy-bypass-list=*']],
] as const) {
  test(`the browser starts ${name}`, () =>
    assert.deepEqual(proxyArguments({ ...DEFAULT_UPSTREAM_PROXY_SETTINGS, ...settings }, environment), expected));
}
