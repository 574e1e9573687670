import { useQuery } from '@tanstack/react-query';
import { Button } from '#renderer/platform/design/button.tsx';
import { showErrorToast } from '#renderer/platform/design/toast.tsx';
import { useRpc } from '#renderer/platform/identity/page-context.ts';
import { t } from '#renderer/platform/locale/t.ts';
import { commandRegistry, RENDERER_COMMANDS } from '#renderer/platform/workbench/commands.ts';
import { mainNavigation } from '#renderer/platform/workbench/main-navigation.ts';
import { serializeSkillMentionReference } from '#shared/messages/mention-tokens.ts';
import { usePluginSkills } from '../installed/use-plugin-skills.ts';
import { useSkillProvenanceLabel } from './provenance.ts';
import { SkillDetail } from './skill-detail.tsx';

interface PluginSkillProps {
  /** The skill's id, which names its plugin. */
  id: string;
  onBack: () => void;
}

/** Describes a skill that belongs to a plugin. It is switched and removed with the plugin. */
export function PluginSkill({ id, onBack }: PluginSkillProps) {
  const { plugins } = useRpc();
  const skill = usePluginSkills().find((known) => known.id === id);
  const { pluginFolderName = '', folderName: skillFolderName = '', pluginName } = skill ?? {};
  const detail = useQuery({
    ...plugins.getPluginSkillDetail.queryOptions({ pluginFolderName, skillFolderName }),
    enabled: skill !== undefined,
  });
  const provenance = useSkillProvenanceLabel('plugin', pluginName);
  const use = (): void => {
    if (!skill) return;
    const reference = serializeSkillMentionReference({
      runtimeName: skill.name,
      pluginSkillId: id,
    });
    commandRegistry
      .execute(RENDERER_COMMANDS.TASK_NEW, `@[skill:${reference}] `)
      .catch(showErrorToast);
  };
  return (
    <SkillDetail
      title={skill?.title ?? ''}
      description={skill?.description ?? ''}
      facts={[provenance]}
      document={detail}
      onBack={onBack}
      actions={
        skill && (
          <>
            <Button
              onClick={() =>
                mainNavigation.navigate({
                  type: 'plugins',
                  source: 'installed',
                  id: pluginFolderName,
                })
              }
            >
              {t('skills.detail.openPlugin')}
            </Button>
            <Button kind="primary" onClick={use}>
              {t('skills.detail.use')}
            </Button>
          </>
        )
      }
    />
  );
}
