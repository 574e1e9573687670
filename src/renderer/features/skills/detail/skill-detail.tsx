import type { ReactNode } from 'react';
import { Sparkles } from 'lucide-react';
import { ActionCard, CardGrid } from '#renderer/platform/design/card.tsx';
import { Markdown } from '#renderer/platform/design/markdown/markdown.tsx';
import { SkeletonLines } from '#renderer/platform/design/skeleton.tsx';
import { ErrorState } from '#renderer/platform/design/states.tsx';
import { t } from '#renderer/platform/locale/t.ts';
import {
  DetailPage,
  DetailSection,
  FoldedSection,
} from '#renderer/platform/market/detail-page.tsx';
import { extensionFailures } from '#renderer/platform/market/extension-failures.ts';
import type { SkillExample } from '#shared/skills/skill-records.ts';

interface SkillDetailProps {
  title: string;
  description: string;
  iconUrl?: string;
  facts: readonly (string | null | undefined)[];
  actions?: ReactNode;
  examples?: readonly SkillExample[];
  onExample?: (example: SkillExample) => void;
  /** The query for the instructions. */
  document: {
    data?: { markdown: string };
    isPending: boolean;
    error: unknown;
    refetch: () => Promise<unknown>;
  };
  onBack: () => void;
}

/** Says what a skill does, shows examples and, folded away, the instructions that the agent reads. */
export function SkillDetail(props: SkillDetailProps) {
  const { title, description, iconUrl, facts, actions, examples, onExample, document } = props;
  return (
    <DetailPage
      title={title}
      icon={Sparkles}
      iconUrl={iconUrl}
      facts={facts}
      actions={actions}
      onBack={props.onBack}
    >
      <DetailSection title={t('skills.detail.about')} text={description} />
      {examples && examples.length > 0 && (
        <DetailSection title={t('skills.detail.examples')}>
          <div className="pt-1">
            <CardGrid label={t('skills.detail.examples')}>
              {examples.map((example) => (
                <ActionCard
                  key={example.id}
                  icon={Sparkles}
                  title={example.title}
                  text={example.description}
                  onClick={() => onExample?.(example)}
                />
              ))}
            </CardGrid>
          </div>
        </DetailSection>
      )}
      <DetailSection title={t('skills.detail.reach')} text={t('skills.detail.reach.text')} />
      {document.isPending && <SkeletonLines label={t('design.loading')} />}
      {document.error !== null && document.error !== undefined && (
        <ErrorState
          error={document.error}
          texts={extensionFailures}
          onRetry={() => void document.refetch()}
        />
      )}
      {document.data && (
        <FoldedSection title={t('skills.detail.instructions')}>
          <Markdown text={document.data.markdown} />
        </FoldedSection>
      )}
    </DetailPage>
  );
}
