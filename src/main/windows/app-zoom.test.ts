import assert from 'node:assert/strict';
import { test } from 'node:test';
import type { AppWindow, WindowEvents } from '../../desktop/types.ts';
import { DEFAULT_SETTINGS } from '../../shared/app-settings.ts';
import { bindAppWindowZoom, configureAppZoom, runAppZoomCommand } from './app-zoom.ts';

test('turns of the wheel during a save become one more save, clamped at every turn', async () => {
  let zoomLevel = 5;
  const saved: number[] = [];
  const saves: (() => void)[] = [];
  const appearance = () => ({ ...DEFAULT_SETTINGS.appearance, zoomLevel });
  const window = () => {
    let turn: (direction: WindowEvents['zoom-changed']) => void = () => {};
    const on = (_event: string, listener: typeof turn) => (turn = listener);
    bindAppWindowZoom({ on } as unknown as AppWindow);
    return (...directions: WindowEvents['zoom-changed'][]) => directions.forEach((direction) => turn(direction));
  };
  const first = window();
  const second = window();
  first('in'); // nobody keeps a zoom yet
  await runAppZoomCommand('in');
  configureAppZoom({
    get: () => appearance() as never,
    onChanged: () => () => {},
    patch: async ({ appearance: change }) => {
      zoomLevel = change!.zoomLevel!;
      saved.push(zoomLevel);
      await new Promise<void>((resolve) => saves.push(resolve));
      return DEFAULT_SETTINGS;
    },
  });
  const finishSave = async () => {
    while (saves.length === 0) await new Promise(setImmediate);
    saves.shift()!();
  };

  const command = runAppZoomCommand('in');
  first('in', 'in', 'in', 'in', 'in', 'out');
  await finishSave();
  await command;
  await finishSave();
  assert.deepEqual(saved, [6, 7]); // 6, then up to 8, held there, and down once

  first('out');
  second('out', 'out');
  await finishSave();
  await finishSave();
  assert.deepEqual(saved, [6, 7, 6, 4]);

  const reset = runAppZoomCommand('reset');
  await finishSave();
  await reset;
  assert.equal(saved.at(-1), 0);
});
