import { useQuery } from '@tanstack/react-query';
import { Presentation } from 'lucide-react';
import { EmptyState } from '#renderer/platform/design/states.tsx';
import { useRpc } from '#renderer/platform/identity/page-context.ts';
import { t } from '#renderer/platform/locale/t.ts';
import type { PanelTabProps } from '#renderer/platform/workbench/panel/panel-types.ts';
import { TemplateDrafts } from './template-drafts.tsx';
import { TemplateSlides } from './template-slides.tsx';
import { useSlidesTemplates } from './use-slides-templates.ts';

/** Shows the slides template of a conversation. */
export default function SlidesTemplatePane({ subChatId, isActive }: PanelTabProps) {
  const { slidesTemplates } = useRpc();
  const applied = useQuery({
    ...slidesTemplates.getApplied.queryOptions({ subChatId }),
    enabled: isActive,
    refetchOnMount: 'always',
  });
  const { data: templates } = useSlidesTemplates({ isEnabled: isActive });
  const template = templates?.find(({ id }) => id === applied.data);
  return (
    <div className="min-h-0 flex-1 overflow-y-auto p-4">
      <TemplateDrafts />
      {template && <TemplateSlides template={template} />}
      {!template && !applied.isPending && (
        <EmptyState
          icon={Presentation}
          title={t('rovodize.aiSlides.workspace.templateEmpty')}
          text={t('rovodize.aiSlides.workspace.templateEmptyDescription')}
        />
      )}
    </div>
  );
}
