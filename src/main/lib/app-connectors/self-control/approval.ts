import type { ToolConfirmationHandler } from '#main/lib/permissions/interactions/tool-confirmation-registry.ts';
import type { Translator } from '#shared/locale/translate.ts';
import { buildNavigationBreadcrumb } from './navigation/breadcrumb.ts';
import { actionInputSchema, type DevizOvevConnectorServer } from './server.ts';

interface Deps {
  getServer: () => Promise<Pick<DevizOvevConnectorServer, 'findUnapproved'>>;
  t: Translator;
}

/** The actions that have a title of their own. */
const namedActions = [
  'enable',
  'disable',
  'install',
  'uninstall',
  'connect',
  'disconnect',
  'open',
] as const;

/**
 * Asks the user in the conversation about a change, unless it is harmless. It replaces the ordinary approval, which cannot
 * tell a new theme from a removed connector. It asks in every permission mode: full access lets agents use connectors, but
 * does not let a hidden instruction install one or stop the user's other tasks.
 */
export function createApprovalHandler({ getServer, t }: Deps): ToolConfirmationHandler {
  return async (input, { ask, replaceInput }) => {
    const match = (await getServer()).findUnapproved(input);
    if (!match) return true;
    const { descriptor, pathParams } = match;
    const { key, action, params } = actionInputSchema.parse(input);
    const change = await descriptor.describeChange?.({ action, params, pathParams });
    const { name: known, params: judged, subject, ...description } = change ?? {};
    if (judged) replaceInput({ ...input, params: judged });
    const object = known === undefined ? Object.values(pathParams) : [known];
    const place = action === 'open' && buildNavigationBreadcrumb(descriptor, pathParams, t);
    const name =
      place && place.success
        ? place.breadcrumb.join(' › ')
        : [t(descriptor.title), ...object].join(': ');
    const shownAction = action === 'remove' ? 'uninstall' : action;
    const verb = namedActions.find((named) => named === shownAction) ?? 'change';
    const values = params ? `\n${JSON.stringify(params, null, 2)}` : '';
    return ask({
      // Showing a page changes nothing, so the user may allow it from elsewhere.
      isAnswerableInChat: place !== false && place.success,
      surfaceDetails: {
        title: t(`devizovev-connector.approve.${verb}`, { name }),
        summary: t(descriptor.description),
        subject: subject || `${action} ${key}${values}`,
        ...description,
      },
    });
  };
}
