import { useAtomValue } from 'jotai';
import { createContext, type ReactNode, use, useMemo } from 'react';
import { useIdentityReading, useRpc } from '#renderer/platform/identity/page-context.ts';
import { languageAtom } from '#renderer/platform/locale/language.ts';
import { t } from '#renderer/platform/locale/t.ts';
import { mainNavigation } from '#renderer/platform/workbench/main-navigation.ts';
import { interpolateMessage } from './interpolate-message.ts';
import { createNotebookPageClient, type NotebookPageClient } from './notebook-page-client.ts';
import { knowledgeBasePath, parseKnowledgeBaseRoute, toKnowledgeBaseView } from './routes.ts';

interface KnowledgeBaseContextValue {
  client: NotebookPageClient;
  basePath: string;
  /** Opens a path below `basePath`. */
  navigate: (path: string) => void;
  /** Translates a key that the service chooses, with a default for those that are unknown here. */
  t: (key: string, defaultText: string, values?: Record<string, string | number>) => string;
  locale: string;
  /** Begins the names of the screens' tracking events. */
  trackPrefix: string;
  currentUserId: string | undefined;
}

const KnowledgeBaseContext = createContext<KnowledgeBaseContextValue | undefined>(undefined);

/** Gives the views of a page the notebook service and their surroundings. */
export function KnowledgeBaseProvider({ children }: { children: ReactNode }) {
  const { knowledgeBase } = useRpc();
  const locale = useAtomValue(languageAtom);
  const identity = useIdentityReading();
  const currentUserId =
    identity.kind === 'known' ? (identity.account.userId ?? undefined) : undefined;
  const value = useMemo(
    (): KnowledgeBaseContextValue => ({
      client: createNotebookPageClient((request) => knowledgeBase.notebookRequest.mutate(request)),
      basePath: knowledgeBasePath,
      navigate: (path) =>
        void mainNavigation.navigate(toKnowledgeBaseView(parseKnowledgeBaseRoute(path))),
      t: translateWithDefault,
      locale,
      trackPrefix: 'knowledge_base',
      currentUserId,
    }),
    [knowledgeBase, locale, currentUserId],
  );
  return <KnowledgeBaseContext value={value}>{children}</KnowledgeBaseContext>;
}

export function useKnowledgeBase(): KnowledgeBaseContextValue {
  const value = use(KnowledgeBaseContext);
  if (!value) throw new Error('This is drawn outside of the knowledge base page');
  return value;
}

function translateWithDefault(
  key: string,
  defaultText: string,
  values: Record<string, string | number> = {},
): string {
  const translate = t as unknown as (key: string) => string;
  return interpolateMessage(t.has(key) ? translate(key) : defaultText, values);
}
