import { useQuery } from '@tanstack/react-query';
import { useAtomValue } from 'jotai';
import { type ComponentProps, useState } from 'react';
import { Button } from '#renderer/platform/design/button.tsx';
import { Switch } from '#renderer/platform/design/switch.tsx';
import { useRpc } from '#renderer/platform/identity/page-context.ts';
import { languageAtom } from '#renderer/platform/locale/language.ts';
import { t } from '#renderer/platform/locale/t.ts';
import { presentSkill } from '#renderer/platform/skills/skill-list.ts';
import { FALLBACK_EXAMPLE_ID } from '#shared/skills/skill-records.ts';
import { useUpdateMarketSkill } from '../market/use-install-skill.ts';
import { EnterpriseSkillUpdate } from '../organisation/enterprise-skills.tsx';
import { useSwitchSkill } from '../use-skill-changes.ts';
import { useListedSkills } from '../installed/use-listed-skills.ts';
import { ExampleDialog } from './example-dialog.tsx';
import { useSkillProvenanceLabel } from './provenance.ts';
import { SkillDetail } from './skill-detail.tsx';
import { SkillMenu } from './skill-menu.tsx';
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
  const provenance = useSkillProvenanceLabel(origin);
  const header = detail.data ?? listed?.skill;
  const { title, description } = header
    ? presentSkill(header, language)
    : { title: folderName, description: '' };
  const mentionName = header?.name ?? folderName;
  const examples = detail.data?.examples ?? [];
  return (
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
            <SkillMenu
              folderName={folderName}
              title={title}
              header={header}
              origin={origin}
              onRemoved={onBack}
            />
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
          {origin === 'enterprise' && marketSkillId && <EnterpriseSkillUpdate id={marketSkillId} />}
          <UseButton name={mentionName} title={title} examples={examples} isOn={isOn} />
        </>
      }
    />
  );
}

interface UseButtonProps {
  /** The name with which a message mentions the skill. */
  name: string;
  title: string;
  examples: ComponentProps<typeof ExampleDialog>['examples'];
  isOn: boolean;
}

/** Starts a task with the skill, and offers its examples if it has any. */
function UseButton({ name, title, examples, isOn }: UseButtonProps) {
  const [choosesExample, setChoosesExample] = useState(false);
  // A choice between a generic example and an empty message would only be in the way.
  const hasOwnExamples = examples.some(({ id }) => id !== FALLBACK_EXAMPLE_ID);
  return (
    <>
      <Button
        kind="primary"
        disabled={!isOn}
        onClick={() => (hasOwnExamples ? setChoosesExample(true) : startWithSkill(name))}
      >
        {t('skills.detail.use')}
      </Button>
      <ExampleDialog
        open={choosesExample}
        onOpenChange={setChoosesExample}
        skillName={title}
        examples={examples}
        onSelect={({ prompt }) => startWithSkill(name, prompt)}
      />
    </>
  );
}
