import type { AppViewerCandidate } from './file-viewers.ts';

export const testAppViewer: AppViewerCandidate = {
  id: 'sheets',
  type: 'app',
  title: 'Sheets',
  extensions: ['csv'],
  appId: 'app',
  serverName: 'server',
  installationId: 'installation',
  installationRevision: '1',
  packageRevision: '1',
  identityGeneration: 1,
  toolName: 'open',
  uiResourceUri: 'ui://sheets',
};
