import { getLanguage } from '#main/lib/desktop/language.ts';
import { getShell } from '#main/lib/desktop/shell.ts';
import { LazyService } from '#main/lib/system/lifecycle/lazy-service.ts';
import { getSpaceApi } from '../api/space-api.ts';
import { createCollaborationProtocolLogger } from '../collaboration/diagnostics/protocol-logger.ts';
import { PersonalAssistantConnectorService } from './assistant-connectors.ts';
import { SpaceAuthorizationWindows } from './authorization-windows.ts';
import { PersonalAssistant } from './personal-assistant.ts';

/** Returns the personal assistant's service, and what connects assistants to outside services. */
export const getSpaceConnectors = new LazyService(() => {
  const api = getSpaceApi();
  const log = createCollaborationProtocolLogger('PersonalAssistant');
  const assistant = new PersonalAssistant({ api, log });
  const spaceAuthorizationWindows = new SpaceAuthorizationWindows({
    openSignInPage: (url, signal) => getShell().app.openSignInPage(url, signal),
    language: getLanguage,
  });
  const assistantConnectors = new PersonalAssistantConnectorService({
    requestSpaceApi: (scope, request) => api.requestSpaceApi(scope, request),
    assertPersonalAssistantAvailable: assistant.assertPersonalAssistantAvailable,
    windows: spaceAuthorizationWindows,
  });
  return { assistant, assistantConnectors, spaceAuthorizationWindows };
}).get;
