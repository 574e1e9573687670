import { Presentation } from 'lucide-react';
import type { ComponentType } from 'react';
import { EmptyState } from '#renderer/platform/design/states.tsx';
import { t } from '#renderer/platform/locale/t.ts';

/** Where the pane finds the slides template that is applied to a conversation. */
export interface SlidesTemplateSource {
  /** A React hook that returns the template's name, if one is applied. */
  useAppliedTemplateName: (subChatId: string) => string | undefined;
  /** Shows a template without its editing controls. */
  TemplateView: ComponentType<{ name: string; isReadOnly: true; isEmbedded: true }>;
}

interface SlidesTemplatePaneProps {
  subChatId: string;
  templates: SlidesTemplateSource;
}

/** Shows the slides template of a conversation. */
export function SlidesTemplatePane({ subChatId, templates }: SlidesTemplatePaneProps) {
  const { useAppliedTemplateName, TemplateView } = templates;
  const name = useAppliedTemplateName(subChatId);
  if (name) return <TemplateView name={name} isReadOnly isEmbedded />;
  return (
    <EmptyState
      icon={Presentation}
      title={t('rovodize.aiSlides.workspace.templateEmpty')}
      text={t('rovodize.aiSlides.workspace.templateEmptyDescription')}
    />
  );
}
