import { X } from 'lucide-react';
import { Button } from '#renderer/platform/design/button.tsx';
import { Card } from '#renderer/platform/design/card.tsx';
import { IconButton } from '#renderer/platform/design/icon-button.tsx';
import { openExternal } from '#renderer/platform/design/open-external.ts';
import { Picture } from '#renderer/platform/design/picture.tsx';
import { t } from '#renderer/platform/locale/t.ts';
import { commandRegistry, RENDERER_COMMANDS } from '#renderer/platform/workbench/commands.ts';
import type { OperationalNotice } from '#shared/home/content.ts';

type Action = OperationalNotice['actions'][number];

/** Opens the page of an action, or puts its text into the message box of a new task. */
export function runAction({ url, prompt }: Action): void {
  if (url) void openExternal(url);
  else if (prompt) void commandRegistry.execute(RENDERER_COMMANDS.TASK_NEW, prompt);
}

interface NoticeCardProps {
  notice: OperationalNotice;
  onClose: (id: string) => void;
}

/** A quiet announcement that the user can close. */
export function NoticeCard({ notice, onClose }: NoticeCardProps) {
  const { id, title, text, imageSrc, actions } = notice;
  return (
    <Card className="mb-3 flex items-start gap-3 py-2.5 pr-2 pl-3.5">
      {imageSrc && (
        <Picture src={imageSrc} alt="" className="size-10 rounded-control object-cover" />
      )}
      <div className="min-w-0 flex-1 py-0.5">
        <p className="font-medium wrap-anywhere">{title}</p>
        {text && <p className="text-small wrap-anywhere text-muted">{text}</p>}
        {actions.length > 0 && (
          <div className="mt-2 flex flex-wrap gap-1.5">
            {actions.map((action) => (
              <Button
                key={action.label}
                size="small"
                onClick={() => (action.url || action.prompt ? runAction(action) : onClose(id))}
              >
                {action.label}
              </Button>
            ))}
          </div>
        )}
      </div>
      <IconButton icon={X} label={t('home.notice.close', { title })} onClick={() => onClose(id)} />
    </Card>
  );
}
