import { startToolExecution, type ToolExecutionServices } from '../../tool-execution/executor-stage.ts';
import type { CompositionModule } from '../module.ts';

declare module '../service-map.ts' {
  interface ServiceMap extends ToolExecutionServices {}
}

export const hooksGrants: CompositionModule = {
  name: 'hooks-grants',
  boot: (context) => startToolExecution(context),
};
