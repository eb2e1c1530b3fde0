import { type FileHandlerNeeds, registerFileHandlers } from './file-handlers.ts';
import { registerRootHandlers, type RootHandlerNeeds } from './root-handlers.ts';

/** The folders that the user opens for the agent, and the files in them. */
export function registerWorkspaceIpc(context: RootHandlerNeeds & FileHandlerNeeds): void {
  registerRootHandlers(context);
  registerFileHandlers(context);
}
