import { useMutation } from '@tanstack/react-query';
import { useAtomValue } from 'jotai';
import { BriefcaseBusiness, ChevronDown, ChevronsUpDown } from 'lucide-react';
import { useProfileOverride } from '#renderer/platform/configuration/profile-override.ts';
import { Button } from '#renderer/platform/design/button.tsx';
import { Menu, type MenuItem } from '#renderer/platform/design/menu.tsx';
import { Spinner } from '#renderer/platform/design/spinner.tsx';
import { showErrorToast, toast } from '#renderer/platform/design/toast.tsx';
import { getDesktopApi } from '#renderer/platform/desktop/desktop-api.ts';
import { useRpc } from '#renderer/platform/identity/page-context.ts';
import { languageAtom } from '#renderer/platform/locale/language.ts';
import { t } from '#renderer/platform/locale/t.ts';
import { SidebarItem } from '#renderer/platform/workbench/sidebar-item.tsx';
import { readContextPreferences } from '#shared/industry-editions/preferences.ts';
import {
  type EditionChoice,
  type IndustryEdition,
  STANDARD_INDUSTRY_CODE,
} from '#shared/industry-editions/records.ts';
import { resolveIndustryEditionIdentity } from '#shared/industry-editions/selection.ts';
import type { ModeSnapshot } from '#shared/profile/override-payload.ts';
import { resolveLocaleString } from '#shared/profile/product.ts';

/** Shows in the sidebar that the user works in another edition than the usual one, and switches to another. */
export function EditionMenu() {
  const snapshot = useProfileOverride()?.snapshot;
  if (!snapshot?.industryEditionSelection.entryVisible) return null;
  const { selectedIndustryCode } = snapshot.industryEditionSelection;
  return selectedIndustryCode !== STANDARD_INDUSTRY_CODE && <Editions snapshot={snapshot} />;
}

/** Lets the user choose an edition, in the sidebar or as a setting. */
export function Editions({ snapshot, isSetting }: { snapshot: ModeSnapshot; isSetting?: boolean }) {
  const language = useAtomValue(languageAtom);
  const choice = useEditionChoice(snapshot);
  const { options, selectedIndustryCode } = snapshot.industryEditionSelection;
  const preferences = readContextPreferences(snapshot.modeContext, snapshot.defaultIndustryCode);
  const toEntry = (edition: IndustryEdition): MenuItem => {
    const { industryCode, name, description, identities = [] } = edition;
    const label = resolveLocaleString(name, language);
    const isChecked = industryCode === selectedIndustryCode;
    if (identities.length === 0) {
      const onSelect = isChecked ? undefined : () => choice.mutate({ industryCode });
      const text = description && resolveLocaleString(description, language);
      return { label, description: text, isChecked, onSelect };
    }
    const role = resolveIndustryEditionIdentity({ industryCode, identities, preferences });
    const entries = identities.map(({ identityTypeId, name: roleName }) => ({
      label: roleName ? resolveLocaleString(roleName, language) : identityTypeId,
      isChecked: isChecked && identityTypeId === role.selectedIdentityTypeId,
      onSelect: () => choice.mutate({ industryCode, identityTypeId }),
    }));
    return { label, entries };
  };
  const selected = options.find(({ industryCode }) => industryCode === selectedIndustryCode);
  const name = selected ? resolveLocaleString(selected.name, language) : '';
  if (isSetting) {
    return (
      <Menu align="end" entries={options.map(toEntry)}>
        <Button isBusy={choice.isPending} aria-label={t('modes.current', { name })}>
          {name}
          <ChevronDown size={16} aria-hidden />
        </Button>
      </Menu>
    );
  }
  return (
    <Menu
      side="top"
      isFullWidth
      entries={[{ heading: t('modes.heading') }, ...options.map(toEntry)]}
    >
      <SidebarItem
        icon={BriefcaseBusiness}
        label={name}
        aria-label={t('modes.current', { name })}
        badge={
          choice.isPending ? (
            <Spinner />
          ) : (
            <ChevronsUpDown size={14} className="text-muted" aria-hidden />
          )
        }
      />
    </Menu>
  );
}

/** A built-in edition is an app mode. Any other is a choice that the server stores. */
function useEditionChoice({ selectableModeIds, modeSelectable, snapshotRevision }: ModeSnapshot) {
  const { industryEditions } = useRpc();
  return useMutation({
    meta: { showsFailure: true },
    async mutationFn(choice: EditionChoice) {
      const targetId = choice.industryCode;
      if (!modeSelectable || !selectableModeIds.includes(targetId)) {
        return industryEditions.select.mutate(choice);
      }
      const change = (expectedRevision: number) =>
        getDesktopApi().switchAppMode?.({ targetId, expectedRevision });
      let result = await change(snapshotRevision);
      // Just after the start, the server's settings may arrive while the menu is open, and again during the change.
      for (let attempt = 0; attempt < 3; attempt++) {
        if (!result || result.ok || result.reason !== 'stale-revision') break;
        result = await change(result.currentRevision);
      }
      if (result?.ok) return;
      toast.error(t(result?.reason === 'not-selectable' ? 'modes.closed' : 'modes.failed'));
    },
    onError: (error) =>
      showErrorToast(error, { FORBIDDEN: 'modes.closed', UNAVAILABLE: 'modes.failed' }),
  });
}
