import { useEffect, useLayoutEffect, useState } from 'react';
import type { QorDrop, QorNamespace } from '../../../../bridge/globals.ts';
import { useWindowService } from '../../shell/window-services.ts';
import { AttachmentIntake, type AttachmentNotices, type AttachmentRules } from './attachment-intake.ts';
import type { ComposerDraft } from './composer-draft.ts';

const page = globalThis as unknown as { qor: QorNamespace; qorDrop: QorDrop };

/**
 * The ways into the attachments of a pane's draft, the same object as long as the pane stands. The pane's composer is
 * found through it by what attaches from elsewhere, such as a picture of a web page.
 */
export function useComposerAttachments(
  chatGroupId: string,
  draft: ComposerDraft,
  { imagesEnabled = true, filesEnabled = true, imageAttachmentLimits }: Partial<AttachmentRules>,
  notices: AttachmentNotices,
): AttachmentIntake {
  const composers = useWindowService('composers');
  const rules = { imagesEnabled, filesEnabled, imageAttachmentLimits };
  const [intake] = useState(() => {
    const bridge = { attach: page.qor.attach, drop: page.qorDrop };
    return new AttachmentIntake({ draft, bridge, rules, notices });
  });
  useLayoutEffect(() => intake.update({ rules, notices }));
  useEffect(() => {
    composers.set(chatGroupId, { draft, attachments: intake });
    return () => void composers.delete(chatGroupId);
  }, [composers, chatGroupId, draft, intake]);
  return intake;
}
