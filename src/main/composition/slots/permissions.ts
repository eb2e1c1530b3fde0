import { hasHeadlessExecFlags } from '../../headless/exec-arguments.ts';
import {
  type HostApprovalGate,
  type HostPermissionManager,
  idlePermissionManager,
  refusingApprovalGate,
} from '../../permissions/stand-ins.ts';
import type { CompositionModule } from '../module.ts';

declare module '../service-map.ts' {
  interface ServiceMap {
    permissionManager: HostPermissionManager;
    approvalGate: HostApprovalGate;
  }
}

export const permissions: CompositionModule = {
  name: 'permissions',
  boot: ({ mode }) => ({
    permissionManager: idlePermissionManager,
    approvalGate: refusingApprovalGate(mode === 'headless' && hasHeadlessExecFlags(process.argv.slice(2))),
  }),
};
