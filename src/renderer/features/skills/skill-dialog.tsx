import { useQuery } from '@tanstack/react-query';
import { Trash2 } from 'lucide-react';
import { Button } from '#renderer/platform/design/button.tsx';
import { confirm } from '#renderer/platform/design/confirm.tsx';
import { Dialog } from '#renderer/platform/design/dialog.tsx';
import { Markdown } from '#renderer/platform/design/markdown/markdown.tsx';
import { SkeletonLines } from '#renderer/platform/design/skeleton.tsx';
import { ErrorState } from '#renderer/platform/design/states.tsx';
import { showErrorToast } from '#renderer/platform/design/toast.tsx';
import { useRpc } from '#renderer/platform/identity/page-context.ts';
import { t } from '#renderer/platform/locale/t.ts';
import { commandRegistry, RENDERER_COMMANDS } from '#renderer/platform/workbench/commands.ts';
import type { ListedSkill } from '#renderer/platform/skills/skill-list.ts';
import { useDeleteSkill } from './use-skill-changes.ts';

/** This many examples fit in the dialog. */
const shownExamples = 3;

function startTask(text: string): void {
  commandRegistry.execute(RENDERER_COMMANDS.TASK_NEW, text).catch(showErrorToast);
}

/** Shows a skill's instructions and example prompts. */
export function SkillDialog({ skill, onClose }: { skill: ListedSkill; onClose: () => void }) {
  const { skills } = useRpc();
  const { folderName, title, description, isOn, isOwn } = skill;
  const detail = useQuery(skills.getSkillDetail.queryOptions({ folderName }));
  const remove = useDeleteSkill();
  const askToDelete = async (): Promise<void> => {
    const isAgreed = await confirm({
      title: t('skills.delete.title', { name: title }),
      text: t('skills.delete.text'),
      action: t('skills.delete'),
      isDangerous: true,
    });
    if (isAgreed) remove.mutate({ folderName }, { onSuccess: onClose });
  };
  return (
    <Dialog
      isOpen
      width="wide"
      onClose={onClose}
      title={title}
      description={description}
      footer={
        <>
          {isOwn && (
            <Button icon={Trash2} isBusy={remove.isPending} onClick={() => void askToDelete()}>
              {t('skills.delete')}
            </Button>
          )}
          {isOn &&
            detail.data?.examples
              .slice(0, shownExamples)
              .map(({ id, title: name, description: text, prompt }) => (
                <Button
                  key={id}
                  title={text}
                  onClick={() => startTask(`@[skill:${detail.data.name}] ${prompt}`)}
                >
                  {name}
                </Button>
              ))}
        </>
      }
    >
      {/* The text is focusable so that it can be scrolled with the keyboard. */}
      <div tabIndex={0} className="outline-none">
        {detail.isPending && <SkeletonLines label={t('design.loading')} count={6} />}
        {detail.isError && (
          <ErrorState error={detail.error} onRetry={() => void detail.refetch()} />
        )}
        {detail.data && <Markdown text={detail.data.markdown} />}
      </div>
    </Dialog>
  );
}
