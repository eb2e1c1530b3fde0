/*
 * Works out which attachments the chat can take at the moment and whether those already in the
 * draft stand in the way of sending. composerAttachmentPolicy uses a ready runtime policy or lets
 * policyOfProviders build one from single provider fields, then weighs it against the draft.
 * imageBudgetExcess is the common measure for image limits: it is asked here about the whole draft
 * and in the intake about images not yet added. No state is kept between calls.
 */
import { type RouteModelFacts, supportsVision } from '../../../../shared/models/route-facts.ts';
import type { ComposerAttachment } from './composer-attachment.ts';

// Which attachments the model that answers this chat can take. A subscription runtime says so itself; for a model behind
// an API key the catalogue does.
export interface ImageAttachmentLimits {
  maxCount: number;
  maxBytesPerImage: number;
  maxTotalBytes: number;
}

export interface SubscriptionRuntimePolicy {
  /** The provider that cannot take images, or files. */
  imageAttachmentProvider?: string | undefined;
  fileAttachmentProvider?: string | undefined;
  chatUnavailable: boolean;
  chatPending: boolean;
  attachmentInputsReady: boolean;
  imagesEnabled: boolean;
  filesEnabled: boolean;
  /**
   * When true, the catalogue is not asked whether the model can see images.
   */
  subscriptionSelected: boolean;
  imageAttachmentLimits?: ImageAttachmentLimits | null;
}

export interface AttachmentPolicyInput {
  subscriptionRuntimePolicy?: SubscriptionRuntimePolicy | undefined;
  /** Without that policy: the providers that stand in the way. */
  subscriptionImageAttachmentProvider?: string | undefined;
  subscriptionFileAttachmentProvider?: string | undefined;
  subscriptionUnavailableProvider?: string | undefined;
  subscriptionPendingProvider?: string | undefined;
  settingsLoaded?: boolean | undefined;
  attachments: readonly ComposerAttachment[];
  llmVendor?: string | undefined;
  llmModel?: string | undefined;
  llmRouteModalities?: Pick<RouteModelFacts, 'inputModalities'> | undefined;
}

export interface ComposerAttachmentPolicy {
  runtimeImageAttachmentProvider: string | undefined;
  runtimeFileAttachmentProvider: string | undefined;
  runtimeUnavailable: boolean;
  runtimePending: boolean;
  attachmentInputsReady: boolean;
  imagesEnabled: boolean;
  filesEnabled: boolean;
  draftImagesRejectedByModel: boolean;
  draftHasUnsupportedAttachment: boolean;
}

export function composerAttachmentPolicy(input: AttachmentPolicyInput): ComposerAttachmentPolicy {
  const { attachments, llmVendor, llmModel, llmRouteModalities } = input;
  const images = attachments.filter((attachment) => attachment.kind === 'image');
  const runtime = input.subscriptionRuntimePolicy ?? policyOfProviders(input);
  const { imageAttachmentProvider, fileAttachmentProvider } = runtime;
  // The catalogue is asked only when vendor and model are both known, so a draft with images is
  // not refused while no model is set. Boolean turns an undefined or empty name into false.
  const draftImagesRejectedByModel = Boolean(
    !runtime.subscriptionSelected &&
    images.length > 0 &&
    llmVendor &&
    llmModel &&
    !supportsVision(llmVendor, llmModel, llmRouteModalities),
  );
  // draftHasUnsupportedAttachment looks at providers, model and budget but not at imagesEnabled or
  // filesEnabled, so a chat that is merely pending does not mark the draft. Pastes and resources
  // do not count towards it.
  return {
    runtimeImageAttachmentProvider: imageAttachmentProvider,
    runtimeFileAttachmentProvider: fileAttachmentProvider,
    runtimeUnavailable: runtime.chatUnavailable,
    runtimePending: runtime.chatPending,
    attachmentInputsReady: runtime.attachmentInputsReady,
    imagesEnabled: runtime.imagesEnabled,
    filesEnabled: runtime.filesEnabled,
    draftImagesRejectedByModel,
    draftHasUnsupportedAttachment:
      (images.length > 0 && imageAttachmentProvider !== undefined) ||
      (fileAttachmentProvider !== undefined && attachments.some(({ kind }) => kind === 'file')) ||
      draftImagesRejectedByModel ||
      imageBudgetExcess(images, runtime.imageAttachmentLimits) !== undefined,
  };
}

/**
 * The policy built here carries no image limits, so the budget check finds no excess, and it
 * selects no subscription, so the catalogue decides about images.
 */
function policyOfProviders(input: AttachmentPolicyInput): SubscriptionRuntimePolicy {
  const chatPending = input.subscriptionPendingProvider !== undefined;
  // Only an explicit false holds the inputs back; settingsLoaded left out counts as loaded.
  const attachmentInputsReady = input.settingsLoaded !== false && !chatPending;
  const imageAttachmentProvider = input.subscriptionImageAttachmentProvider;
  const fileAttachmentProvider = input.subscriptionFileAttachmentProvider;
  return {
    imageAttachmentProvider,
    fileAttachmentProvider,
    chatUnavailable: input.subscriptionUnavailableProvider !== undefined,
    chatPending,
    attachmentInputsReady,
    imagesEnabled: attachmentInputsReady && imageAttachmentProvider === undefined,
    filesEnabled: attachmentInputsReady && fileAttachmentProvider === undefined,
    subscriptionSelected: false,
  };
}

/** Why the runtime would refuse these images together; nothing when it takes them. */
export function imageBudgetExcess(
  images: readonly { bytes: number }[],
  limits: ImageAttachmentLimits | null | undefined,
): 'count' | 'image-size' | 'total-size' | undefined {
  if (!limits || images.length === 0) return undefined;
  // The limits themselves are still allowed, and the first one exceeded is the answer. With 3
  // images, 5 bytes each and 8 in all, two images of 4 pass, while 4 and 5 give 'total-size'.
  if (images.length > limits.maxCount) return 'count';
  if (images.some(({ bytes }) => bytes > limits.maxBytesPerImage)) return 'image-size';
  return images.reduce((sum, { bytes }) => sum + bytes, 0) > limits.maxTotalBytes ? 'total-size' : undefined;
}
