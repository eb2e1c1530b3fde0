import path from 'node:path';
import { CHANNELS } from '../../../contract/channels.ts';
import { createDesktopShell, type DesktopShell, type ShellOptions } from '../../../desktop/shell.ts';
import { t } from '../../../i18n/translate.ts';
import { openPageWindow, type PageWindow, pageWindowOf } from '../page-window.ts';
import { buildHtmlPreviewPage } from './preview-page.ts';
import type { HtmlPreviewOptions } from './preview-request.ts';

// Previews show documents that a model has written, with what it knows in them. No policy of a page stops every way out
// (a page may look names up, and its calls between browsers send packets to any address), so they have a browser of their
// own that has no network at all. It runs while a preview is open.
const WITHOUT_NETWORK = [
  '--proxy-server=http://127.0.0.1:9', // where nothing answers
  '--proxy-bypass-list=<-loopback>;qor.localhost',
  '--webrtc-ip-handling-policy=disable_non_proxied_udp',
];
const PARTITION = 'html-preview';

declare module '../../composition/host-services.ts' {
  interface DesktopHostServices {
    readonly previewWindows: Pick<PreviewWindows, 'open'>;
  }
}

export class PreviewWindows {
  readonly #options: ShellOptions;
  readonly #isHeadless: boolean;
  #shell: Promise<DesktopShell> | undefined;

  constructor(options: ShellOptions, isHeadless: boolean) {
    this.#options = options;
    this.#isHeadless = isHeadless;
  }

  async open(options: HtmlPreviewOptions): Promise<PageWindow> {
    const shell = await (this.#shell ??= this.#start());
    const { width, height, title = t('be_windowDomain.htmlPreviewDefaultTitle') } = options;
    const opened = await openPageWindow(shell, { title, hidesTitle: true, partition: PARTITION, width, height });
    const { window, guest } = opened;
    window.on('closed', () => {
      if (shell.windows().length === 0) void this.stop();
    });
    try {
      guest.on('will-navigate', (navigation) => navigation.preventDefault());
      const session = await guest.debug();
      const { frameTree } = await session.send('Page.getFrameTree');
      const html = buildHtmlPreviewPage(options);
      await session.send('Page.setDocumentContent', { frameId: frameTree.frame.id, html }); // too long for an address
      await session.detach();
      return opened;
    } catch (error) {
      window.destroy();
      throw error;
    }
  }

  async stop(): Promise<void> {
    const shell = this.#shell;
    this.#shell = undefined;
    await (await shell?.catch(() => undefined))?.stop();
  }

  async #start(): Promise<DesktopShell> {
    const { userDataPath, browserArguments = [] } = this.#options;
    const shell = createDesktopShell({
      ...this.#options,
      userDataPath: path.join(userDataPath, 'previews'),
      browserArguments: [...browserArguments, ...WITHOUT_NETWORK],
    });
    shell.partition(PARTITION).filter(() => false);
    const { minimize, toggleMaximize, close } = CHANNELS.window;
    shell.messages.handle(minimize, (sender) => pageWindowOf(sender)?.minimize());
    shell.messages.handle(toggleMaximize, (sender) => pageWindowOf(sender)?.toggleMaximize());
    shell.messages.handle(close, (sender) => pageWindowOf(sender)?.close());
    try {
      await shell.start({ headless: this.#isHeadless });
      shell.onEngineGone(() => (this.#shell = undefined));
      return shell;
    } catch (error) {
      this.#shell = undefined;
      throw error;
    }
  }
}
