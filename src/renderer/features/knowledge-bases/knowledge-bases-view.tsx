import type { MainView } from '#renderer/platform/workbench/navigation.ts';
import { KnowledgeBaseHome } from './home.tsx';
import { KnowledgeBaseProvider } from './knowledge-base-context.tsx';
import { NotebookView } from './notebook/notebook-view.tsx';
import { parseNavigationId } from './routes.ts';

export default function KnowledgeBasesView({ view }: { view: MainView<'knowledge-bases'> }) {
  const { notebook, sourceId = null } = view;
  return (
    <KnowledgeBaseProvider>
      {notebook === undefined ? (
        <KnowledgeBaseHome />
      ) : (
        <NotebookView key={notebook} {...parseNavigationId(notebook)} sourceId={sourceId} />
      )}
    </KnowledgeBaseProvider>
  );
}
