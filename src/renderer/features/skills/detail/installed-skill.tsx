import { useQuery } from '@tanstack/react-query';
import { useAtomValue } from 'jotai';
import { Building2, Ellipsis, Share2, Store, Trash2 } from 'lucide-react';
import { useState } from 'react';
import { Button } from '#renderer/platform/design/button.tsx';
import { confirm } from '#renderer/platform/design/confirm.tsx';
import { IconButton } from '#renderer/platform/design/icon-button.tsx';
import { Menu, type MenuEntry } from '#renderer/platform/design/menu.tsx';
import { Switch } from '#renderer/platform/design/switch.tsx';
import { useRpc } from '#renderer/platform/identity/page-context.ts';
import { languageAtom } from '#renderer/platform/locale/language.ts';
import { t } from '#renderer/platform/locale/t.ts';
import { useEnterpriseEntry } from '#renderer/platform/market/enterprise-tab.ts';
import { ShareLinkDialog } from '#renderer/platform/market/share-link-dialog.tsx';
import { useShareLink } from '#renderer/platform/market/use-share-link.ts';
import { presentSkill } from '#renderer/platform/skills/skill-list.ts';
import { FALLBACK_EXAMPLE_ID } from '#shared/skills/skill-records.ts';
import { useUpdateMarketSkill } from '../market/use-install-skill.ts';
import { EnterpriseSkillUpdate } from '../organisation/enterprise-skills.tsx';
import { SubmissionDialogs, type SubmissionTarget } from '../submission/submission-dialogs.tsx';
import { useDeleteSkill, useSwitchSkill } from '../use-skill-changes.ts';
import { useListedSkills } from '../installed/use-listed-skills.ts';
import { ExampleDialog } from './example-dialog.tsx';
import { useSkillProvenanceLabel } from './provenance.ts';
import { SkillDetail } from './skill-detail.tsx';
import { startWithSkill } from './start-with-skill.ts';

interface InstalledSkillProps {
  /** The skill's folder. */
  id: string;
  onBack: () => void;
}

/** Describes an installed skill, and lets the user use, switch, update, share, submit or remove it. */
export function InstalledSkill({ id: folderName, onBack }: InstalledSkillProps) {
  const { skills } = useRpc();
  const language = useAtomValue(languageAtom);
  const detail = useQuery(skills.getSkillDetail.queryOptions({ folderName }));
  const listed = useListedSkills().find((skill) => skill.folderName === folderName);
  const { isOwn = false, isOn = false, newVersion, origin, marketSkillId } = listed ?? {};
  const change = useSwitchSkill({ folderName, isOwn });
  const update = useUpdateMarketSkill();
  const remove = useDeleteSkill(onBack);
  const organisation = useEnterpriseEntry('skill');
  const sharing = useShareLink(() => skills.shareSkill.mutate({ folderName }));
  const [submitsTo, setSubmitsTo] = useState<SubmissionTarget>();
  const [choosesExample, setChoosesExample] = useState(false);
  const provenance = useSkillProvenanceLabel(origin);
  const header = detail.data ?? listed?.skill;
  const { title, description } = header
    ? presentSkill(header, language)
    : { title: folderName, description: '' };
  const mentionName = header?.name ?? folderName;
  const examples = detail.data?.examples ?? [];
  // A choice between a generic example and an empty message would only be in the way.
  const hasOwnExamples = examples.some(({ id }) => id !== FALLBACK_EXAMPLE_ID);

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
      <SkillDetail
        title={title}
        description={description}
        facts={[
          provenance,
          header?.version && t('skills.detail.version', { version: header.version }),
        ]}
        examples={isOn ? examples : []}
        onExample={({ prompt }) => startWithSkill(mentionName, prompt)}
        document={detail}
        onBack={onBack}
        actions={
          <>
            {isOwn && (
              <Menu entries={entries} align="end">
                <IconButton icon={Ellipsis} label={t('skills.detail.more', { name: title })} />
              </Menu>
            )}
            <Switch
              label={title}
              isOn={change.isPending ? change.variables : isOn}
              onChange={(next) => change.mutate(next)}
            />
            {newVersion && (
              <Button
                isBusy={update.isPending}
                onClick={() => update.mutate({ folderName, name: title })}
              >
                {t('market.update')}
              </Button>
            )}
            {origin === 'enterprise' && marketSkillId && (
              <EnterpriseSkillUpdate id={marketSkillId} />
            )}
            <Button
              kind="primary"
              disabled={!isOn}
              onClick={() =>
                hasOwnExamples ? setChoosesExample(true) : startWithSkill(mentionName)
              }
            >
              {t('skills.detail.use')}
            </Button>
          </>
        }
      />
      <ExampleDialog
        open={choosesExample}
        onOpenChange={setChoosesExample}
        skillName={title}
        examples={examples}
        onSelect={({ prompt }) => startWithSkill(mentionName, prompt)}
      />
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
