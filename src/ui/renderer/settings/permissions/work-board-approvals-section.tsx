/*
 * Lets the user pick chat or dialog for the approvals of the work board, and saves the pick at
 * once. Value, disabled state and save result come from the section hook, so the component keeps
 * no state. A failed save adds an error line below the buttons.
 */
import { isWorkBoardToolApprovalSurface } from '../../../../shared/settings/choices.ts';
import { useI18n } from '../../i18n-provider.tsx';
import { ErrorLine } from '../blocks/error-line.tsx';
import { RadioButtons } from '../blocks/radio-buttons.tsx';
import { SettingsSection } from '../blocks/section.tsx';
import { useSectionSettings } from '../blocks/use-section-settings.ts';

/** Where the work board asks. */
export function WorkBoardApprovalSurfaceSection() {
  const { t } = useI18n();
  // A stored surface that the guard turns down becomes 'invalid', which no radio button stands
  // for. The error line then takes the place of the buttons, so the page does not show a choice
  // that the settings do not hold.
  const { value, disabled, failed, save } = useSectionSettings(({ workBoard }) =>
    isWorkBoardToolApprovalSurface(workBoard?.toolApprovalSurface) ? workBoard.toolApprovalSurface : 'invalid',
  );
  return (
    <SettingsSection anchor="permissions-work-board-approvals" title={t('workBoard.approvalSurfaceTitle')}>
      <p className="text-muted-foreground text-pretty">{t('workBoard.approvalSurfaceDescription')}</p>
      {value === 'invalid' ? (
        <ErrorLine>{t('workBoard.approvalSurfaceReadInvalid')}</ErrorLine>
      ) : (
        <RadioButtons
          look="rows"
          label={t('workBoard.approvalSurfaceTitle')}
          disabled={disabled}
          value={value}
          onChange={(toolApprovalSurface) => void save({ workBoard: { toolApprovalSurface } })}
          options={(['chat', 'dialog'] as const).map((surface) => ({
            value: surface,
            label: t(`workBoard.approvalSurface.${surface}`),
            hint: t(`workBoard.approvalSurfaceHint.${surface}`),
          }))}
        />
      )}
      {failed && <ErrorLine>{t('workBoard.approvalSurfaceSaveFailed')}</ErrorLine>}
    </SettingsSection>
  );
}
