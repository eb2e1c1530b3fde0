/*
 * Defines what the settings show of a subscription runtime and turns an answer of the host into
 * that shape. The projection is a pure function: status, models and error code go in, and the
 * result is undefined when there is nothing to show.
 */
import type {
  SubscriptionLoginMethod,
  SubscriptionModel,
  SubscriptionRuntimeStatus,
} from '../../../../contract/types/settings.ts';
import type { SubscriptionRuntimeDescriptor } from '../../../../shared/subscription-runtime-descriptors.ts';

/** What the settings show of a program that answers on the user's plan. */
export interface SubscriptionStatus {
  runtime: string;
  connection: string;
  pendingDeviceCode?: string | null;
  pendingLoginMethod?: SubscriptionLoginMethod | null;
  canOpenLoginBrowser?: boolean;
  models?: readonly SubscriptionModel[];
  capabilities?: SubscriptionRuntimeStatus['capabilities'];
  version?: string | null;
  errorCode?: string;
  notice?: unknown;
}

export interface SubscriptionProvider {
  descriptor: SubscriptionRuntimeDescriptor;
  status: SubscriptionStatus | undefined;
  /** An action of this provider that runs. */
  busyAction?: string | undefined;
  /** Its status is being read again. */
  refreshPending: boolean;
}

interface StatusAnswer {
  status?: SubscriptionRuntimeStatus | undefined;
  models?: readonly SubscriptionModel[] | undefined;
  errorCode?: string | undefined;
}

export function projectSubscriptionStatus({ status, models, errorCode }: StatusAnswer): SubscriptionStatus | undefined {
  // An error without a status still gives an entry, 'unavailable' and 'unknown', so that the code
  // can be shown. With neither, undefined tells the store to leave the provider out.
  if (!status) return errorCode ? { runtime: 'unavailable', connection: 'unknown', errorCode } : undefined;
  const { runtime, connection, pendingDeviceCode, pendingLogin, canOpenVerificationUrl, capabilities, version } =
    status;
  // Optional fields are set only when there is something to set. A null device code or version
  // passes, because only undefined is tested, while a notice that is null is left out; the detail
  // view relies on that when it compares notice with undefined.
  return {
    ...{ runtime, connection, capabilities },
    ...(pendingDeviceCode !== undefined && { pendingDeviceCode }),
    ...(pendingLogin !== undefined && { pendingLoginMethod: pendingLogin }),
    ...(canOpenVerificationUrl !== undefined && { canOpenLoginBrowser: canOpenVerificationUrl }),
    ...(models && { models }),
    ...(version !== undefined && { version }),
    ...(errorCode && { errorCode }),
    ...(status.notice ? { notice: status.notice } : {}),
  };
}
