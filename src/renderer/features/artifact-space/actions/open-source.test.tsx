import { screen } from '@testing-library/react';
import { expect, onTestFinished, test } from 'vitest';
import { useCloudCapabilities } from '#renderer/platform/cloud-tasks/use-cloud-tasks.ts';
import { contributionRegistry } from '#renderer/platform/workbench/contributions.ts';
import { mainNavigation } from '#renderer/platform/workbench/main-navigation.ts';
import { useMainView } from '#renderer/platform/workbench/navigation.ts';
import { usePageSession } from '#renderer/platform/identity/page-context.ts';
import { renderScreen } from '#renderer/test/render-page.tsx';
import type { ArtifactItem } from '#shared/artifact-space/records.ts';
import { createArtifactSpaceAPI } from '../page/space-api.ts';
import { ArtifactSpaceContext } from '../page/space-context.ts';
import { useArtifactActions } from './use-artifact-actions.ts';

function Sources() {
  const { openArtifactSource } = useArtifactActions();
  const open = (resourceId: string) =>
    void openArtifactSource({ resourceType: 'duxo_file', resourceId } as ArtifactItem);
  const { value: capabilities } = useCloudCapabilities();
  const view = useMainView(mainNavigation);
  return (
    <>
      {capabilities &&
        ['kept', 'deleted'].map((id) => (
          <button key={id} onClick={() => open(id)}>
            {id}
          </button>
        ))}
      <output>{'taskId' in view ? view.taskId : ''}</output>
    </>
  );
}

function Space() {
  const session = usePageSession();
  return (
    <ArtifactSpaceContext value={createArtifactSpaceAPI(session)}>
      <Sources />
    </ArtifactSpaceContext>
  );
}

test('the source of a result is the task in the background that made it', async () => {
  const id = 'workbench.contrib.test-tasks';
  onTestFinished(contributionRegistry.register({ id, views: { 'background-task': Space } }));
  const { user } = await renderScreen(<Space />, {
    'cloudTasks.contextChanges': async function* () {
      yield { ready: true, scope: {} };
      await new Promise(() => {});
    },
    'artifactSpace.resolveConversation': ({ resourceId }) => ({ kind: 'web', taskId: resourceId }),
    'cloudTasks.sessionPresence': ({ sessionIds }) => ({
      sessionIds: sessionIds.filter((id: string) => id === 'kept'),
    }),
  });
  await user.click(await screen.findByRole('button', { name: 'deleted' }));
  await screen.findByText('The task that made this file has been deleted.');
  await user.click(screen.getByRole('button', { name: 'kept' }));
  await expect.poll(() => screen.getByRole('status').textContent).toBe('kept');
});
