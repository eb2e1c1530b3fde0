import assert from 'node:assert/strict';
import { mkdir, mkdtemp, rm, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import path from 'node:path';
import { type TestContext, test } from 'node:test';
import { createDesktopShell } from '../../../desktop/shell.ts';
import type { AppWindow } from '../../../desktop/types.ts';
import type { AudioCaptureEnded } from '../../../shared/audio-capture-channels.ts';
import { AudioCaptureSurface, type AudioFrame } from './audio-capture-surface.ts';
import type { OpenSystemAudio, SystemAudioOptions } from './system-audio.ts';

// Stands for the recording page: it hears a microphone that always says 0.5, or what the test tells it.
const PAGE = `
  __qorCapture.onListDevices(async () => (await navigator.mediaDevices.enumerateDevices())
    .filter(({ kind }) => kind === 'audioinput').map(({ deviceId, label }) => ({ deviceId, label })));
  const request = await __qorCapture.getRequest();
  if (request?.microphoneDeviceId === 'refused') {
    await __qorCapture.ready({ opened: { microphone: false, systemAudio: false }, error: 'microphone: refused' });
  } else if (request && request.microphoneDeviceId !== 'silent') {
    await __qorCapture.ready({ opened: { microphone: true, systemAudio: request.systemAudio } });
    let seq = 0;
    setInterval(() => __qorCapture.frame({ seq: seq++, samples: new Float32Array(4).fill(0.5), peak: 0.5 }), 20);
  }`;

async function writePage(documentsPath: string): Promise<void> {
  const folder = path.join(documentsPath, 'audio-capture');
  await mkdir(folder, { recursive: true });
  const html = '<!doctype html><title>audio capture</title><script type="module" src="page.js"></script>';
  await writeFile(path.join(folder, 'index.html'), html);
  await writeFile(path.join(folder, 'page.js'), PAGE);
}

const BUILT_PAGES = path.join(import.meta.dirname, '../../../../dist/pages');

async function surfaceOf(t: TestContext, openSystemAudio?: OpenSystemAudio, pages?: string) {
  const home = await mkdtemp(path.join(tmpdir(), 'qor-audio-'));
  const documentsPath = pages ?? path.join(home, 'documents');
  if (!pages) await writePage(documentsPath);
  const windows: AppWindow[] = [];
  const surface = new AudioCaptureSurface(async () => {
    const browserArguments = ['--use-fake-device-for-media-stream', '--auto-accept-camera-and-microphone-capture'];
    const shell = createDesktopShell({
      userDataPath: home,
      documentsPath,
      name: 'Qor',
      version: '1',
      browserArguments,
    });
    await shell.start({ headless: true });
    const openWindow = shell.openWindow.bind(shell);
    const bridge = path.join(import.meta.dirname, '../../../bridge/audio-capture.ts');
    shell.openWindow = async (options) => {
      const window = await openWindow({ ...options, bridge });
      windows.push(window);
      return window;
    };
    return shell;
  }, openSystemAudio);
  t.after(async () => {
    await surface.close();
    await rm(home, { recursive: true, force: true, maxRetries: 5 });
  });
  return { surface, windows };
}

const request = { sampleRate: 200, frameMs: 20, microphone: true, systemAudio: false, microphoneDeviceId: null };
const unheard = () => assert.fail('nobody should hear this');

test('one recording at a time; it ends with its window, and devices can be listed all along', async (t) => {
  const { surface, windows } = await surfaceOf(t);
  const [before, alsoBefore] = await Promise.all([surface.listInputDevices(), surface.listInputDevices()]);
  assert.ok(before.length > 0);
  assert.deepEqual(alsoBefore, before);

  const listing = surface.listInputDevices();
  const frames: AudioFrame[] = [];
  const heard = Promise.withResolvers<void>();
  const ended = Promise.withResolvers<AudioCaptureEnded>();
  const onFrame = (frame: AudioFrame) => frames.push(frame) === 3 && heard.resolve();
  const opening = surface.open({ request, onFrame, onEnd: ended.resolve });
  await assert.rejects(surface.open({ request, onFrame: unheard, onEnd: unheard }), /already open/);
  assert.deepEqual(await opening, { microphone: true, systemAudio: false });
  assert.deepEqual(await listing, before);
  await heard.promise;
  assert.deepEqual(
    frames.map(({ seq }) => seq),
    [0, 1, 2],
  );
  assert.deepEqual([...frames[0]!.pcm], [16384, 16384, 16384, 16384]);
  assert.equal((await surface.listInputDevices()).length, before.length);

  windows.at(-1)!.close();
  assert.deepEqual(await ended.promise, { reason: 'surface-lost', detail: 'capture window closed' });
});

test('a start that fails says why, and leaves room for the next', async (t) => {
  const { surface, windows } = await surfaceOf(t);
  const silent = { onFrame: () => {}, onEnd: unheard };
  await assert.rejects(
    surface.open({ ...silent, request: { ...request, microphoneDeviceId: 'refused' } }),
    /^Error: microphone: refused$/,
  );
  const opening = surface.open({ ...silent, request: { ...request, microphoneDeviceId: 'silent' } });
  opening.catch(() => {});
  while (windows.length < 2) await new Promise(setImmediate);
  windows.at(-1)!.close();
  await assert.rejects(opening, /capture window closed/);
  await surface.open({ ...silent, request });
  await surface.close();
});

test('what the computer plays is mixed with the microphone, or recorded alone', async (t) => {
  let played: SystemAudioOptions | undefined;
  const { surface } = await surfaceOf(t, async (options) => {
    played = options;
    return { stop: () => (played = undefined) };
  });
  const frames: AudioFrame[] = [];
  const alone = { ...request, microphone: false, systemAudio: true };
  const options = { onFrame: (frame: AudioFrame) => frames.push(frame), onEnd: unheard };
  assert.deepEqual(await surface.open({ ...options, request: alone }), { microphone: false, systemAudio: true });
  played!.onSamples(new Float32Array(6).fill(1));
  played!.onSamples(new Float32Array(2).fill(-1));
  const [loud, quiet] = [Math.round(0.7 * 32767), Math.round(-0.7 * 32768)];
  assert.deepEqual(
    frames.map(({ pcm }) => [...pcm]),
    [
      [loud, loud, loud, loud],
      [loud, loud, quiet, quiet],
    ],
  );
  await surface.close();
  assert.equal(played, undefined);

  const mixed = Promise.withResolvers<AudioFrame>();
  const onFrame = (frame: AudioFrame) => frame.peak > 1 && mixed.resolve(frame);
  await surface.open({ ...options, onFrame, request: { ...request, systemAudio: true } });
  played!.onSamples(new Float32Array(4).fill(1));
  assert.deepEqual([...(await mixed.promise).pcm], [32767, 32767, 32767, 32767]);
});

test('what the microphone hears arrives in frames of equal length', async (t) => {
  const { surface } = await surfaceOf(t, undefined, BUILT_PAGES);
  const frames: AudioFrame[] = [];
  const heard = Promise.withResolvers<void>();
  const onFrame = (frame: AudioFrame) => {
    frames.push(frame);
    if (frame.peak > 0 && frames.length > 3) heard.resolve();
  };
  await surface.open({ request: { ...request, sampleRate: 16_000 }, onFrame, onEnd: unheard });
  await heard.promise;
  assert.deepEqual(
    frames.map(({ seq, pcm }) => [seq, pcm.length]),
    frames.map((_, index) => [index, 320]),
  );
});
