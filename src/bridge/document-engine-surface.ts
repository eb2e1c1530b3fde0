/*
 * Turns four requests that take no arguments into functions, each of which invokes its own channel
 * and returns the promise.
 */
import { CHANNELS } from '../contract/app-contract.ts';
import type { Channels } from './channels.ts';

const { status, install, cancel, uninstall } = CHANNELS.documentEngine;

export const buildDocumentEngineApiSurface = ({ invoke }: Channels) => ({
  status: () => invoke(status),
  install: () => invoke(install),
  cancel: () => invoke(cancel),
  uninstall: () => invoke(uninstall),
});
