import { Building2, Ellipsis, Share2, Store, Trash2 } from 'lucide-react';
import { useState } from 'react';
import { confirm } from '#renderer/platform/design/confirm.tsx';
import { IconButton } from '#renderer/platform/design/icon-button.tsx';
import { Menu, type MenuEntry } from '#renderer/platform/design/menu.tsx';
import { useRpc } from '#renderer/platform/identity/page-context.ts';
import { t } from '#renderer/platform/locale/t.ts';
import { useEnterpriseEntry } from '#renderer/platform/market/enterprise-tab.ts';
import { ShareLinkDialog } from '#renderer/platform/market/share-link-dialog.tsx';
import { useShareLink } from '#renderer/platform/market/use-share-link.ts';
import type { SkillHeader } from '#shared/skills/skill-records.ts';
import { SubmissionDialogs, type SubmissionTarget } from '../submission/submission-dialogs.tsx';
import { useDeleteSkill } from '../use-skill-changes.ts';

interface SkillMenuProps {
  folderName: string;
  title: string;
  /** Undefined until the skill has been read. */
  header: SkillHeader | undefined;
  origin: string | undefined;
  onRemoved: () => void;
}

/** Lets the user share, submit or remove a skill of their own. */
export function SkillMenu({ folderName, title, header, origin, onRemoved }: SkillMenuProps) {
  const { skills } = useRpc();
  const remove = useDeleteSkill(onRemoved);
  const organisation = useEnterpriseEntry('skill');
  const sharing = useShareLink(() => skills.shareSkill.mutate({ folderName }));
  const [submitsTo, setSubmitsTo] = useState<SubmissionTarget>();

  const askToRemove = async (): Promise<void> => {
    const isAgreed = await confirm({
      title: t('skills.delete.title', { name: title }),
      text: t('skills.delete.text'),
      action: t('skills.delete'),
      isDangerous: true,
    });
    if (isAgreed) remove.mutate({ folderName });
  };
  const forOthers: MenuEntry[] = [
    {
      icon: Share2,
      label: t('skills.detail.share'),
      isDisabled: sharing.isSharing,
      onSelect: sharing.share,
    },
    ...(organisation.canSubmit
      ? [
          {
            icon: Building2,
            label: t('skills.detail.submitTeam'),
            onSelect: () => setSubmitsTo('enterprise'),
          },
        ]
      : []),
    ...(origin === 'user'
      ? [
          {
            icon: Store,
            label: t('skills.detail.submitMarket'),
            onSelect: () => setSubmitsTo('public'),
          },
        ]
      : []),
    'separator',
  ];
  const entries: MenuEntry[] = [
    // What an organisation gives to its members stays with them.
    ...(origin === 'enterprise' ? [] : forOthers),
    {
      icon: Trash2,
      label: t('skills.detail.remove'),
      isDangerous: true,
      isDisabled: remove.isPending,
      onSelect: () => void askToRemove(),
    },
  ];
  return (
    <>
      <Menu entries={entries} align="end">
        <IconButton icon={Ellipsis} label={t('skills.detail.more', { name: title })} />
      </Menu>
      {sharing.link && <ShareLinkDialog name={title} link={sharing.link} onClose={sharing.close} />}
      {header && (
        <SubmissionDialogs
          skill={{ ...header, folderName }}
          target={submitsTo}
          onTargetChange={setSubmitsTo}
        />
      )}
    </>
  );
}
