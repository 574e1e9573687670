import * as z from 'zod';
import { getAuthManagerV2 } from '#main/auth/accounts.ts';
import { buildEngineProcessEnv } from '#main/lib/agent-engines/environment/runtime-environment.ts';
import { getServiceEndpoints } from '#main/lib/config/endpoints/service-endpoints.ts';
import { getPersonalSkillsDir, pathManager } from '#main/lib/data/paths/path-manager.ts';
import { defineSetting } from '#main/lib/data/settings/define-setting.ts';
import { getSetting, setSetting } from '#main/lib/data/settings/settings.ts';
import { t } from '#main/lib/desktop/language.ts';
import { getShell } from '#main/lib/desktop/shell.ts';
import { lowCodeCommands } from '#main/lib/host-tools/registry/relay-protocol.ts';
import { createCategoryLogger } from '#main/lib/logging/logger.ts';
import { getNetworkRuntime } from '#main/lib/network/network-runtime.ts';
import { sha256Hex } from '#main/lib/system/digest.ts';
import type { Dispose } from '#shared/async/disposable.ts';
import { AppProfile } from '#shared/profile/app-profile.ts';
import { FELTO_DESKTOP_LOGIN_ORIGINS, tambloOrigins } from '#shared/profile/origins.ts';
import { registerCliTransport } from '../road/transports.ts';
import { endWithIdentity } from '../service-tools/create-service-tool.ts';
import { ServiceTool } from '../service-tools/service-tool.ts';
import { type CommandLineToolOwner, commandLineToolsChanged } from '../tool-owner.ts';
import { findFeltoBundle, hasFeltoBundle } from './felto-bundle.ts';
import { createFeltoService } from './felto-service.ts';
import { requestFeltoTicket } from './sign-in-ticket.ts';

const log = createCategoryLogger('CliConnectors');

/** The tool ships with the application, so it is there until the user removes it. */
const stateSetting = defineSetting({
  key: 'commandLineTool:felto',
  schema: z.enum(['absent', 'off', 'on']),
  default: 'on',
  scope: 'identity',
});

let instance: ServiceTool | undefined;

function getFeltoTool(): ServiceTool {
  if (instance) return instance;
  instance = new ServiceTool({
    id: 'felto:cli',
    command: lowCodeCommands[0]!,
    mention: 'felto',
    getTexts: () => ({ name: t('cliTools.felto'), description: t('cliTools.felto.text') }),
    program: {
      isSupported: true,
      isInstalling: false,
      find: findProgram,
      ensure: requireProgram,
      install: requireProgram,
      remove: async () => {},
    },
    // The tool brings its own skills.
    skill: { install: async () => {}, remove: async () => {}, listNames: async () => [] },
    service: createFeltoService({
      async findLauncher() {
        return (await requireBundle()).launcher;
      },
      getOrigin: resolveFeltoOrigin,
      getLoginOrigins: () =>
        [tambloOrigins.login, AppProfile.bizSource('connectors', 'kpwLoginOrigin')].filter(
          (origin) => origin !== undefined,
        ),
      requestTicket: (origin, signal) =>
        requestFeltoTicket(origin, signal, {
          fetch: (input, init) => getNetworkRuntime().getFetch()(input, init),
          getAccessToken: () => getAuthManagerV2().ensureFreshAccessToken(),
        }),
      openPage: (url) => getShell().app.openExternal(url),
      getSkillsDirectory: getPersonalSkillsDir,
    }),
    state: {
      read: () => getSetting(stateSetting),
      write: (state) => setSetting(stateSetting, state),
    },
    getDirectory: (identityKey) =>
      pathManager.getSdkResourceDir(
        `felto-${sha256Hex(resolveFeltoOrigin()).slice(0, 16)}`,
        identityKey,
      ),
    createEnvironment: buildEngineProcessEnv,
    isAllowed: () => true,
    onChanged: () => commandLineToolsChanged.emit(),
    log,
  });
  endWithIdentity(instance);
  return instance;
}

export const commandLineTools: CommandLineToolOwner = {
  list: (options) => (hasFeltoBundle() ? getFeltoTool().list(options) : []),
  listMentions: () => (hasFeltoBundle() ? getFeltoTool().listMentions() : []),
  run: (...action) => getFeltoTool().run(...action),
};

/** Offers the tool to the agent's shell if this release contains it. */
export function startFeltoTool(): Dispose {
  if (!hasFeltoBundle()) return () => {};
  return registerCliTransport({
    toolName: 'felto_bash',
    description: 'Runs the command-line tool of the low-code platform Felto.',
    route: 'felto',
    readsInput: true,
    commands: () => (getFeltoTool().listCommands().length > 0 ? lowCodeCommands : []),
    run: (invocation) => getFeltoTool().execute(invocation),
  });
}

async function requireBundle() {
  const bundle = await findFeltoBundle();
  if (!bundle) throw new Error(t('cliTools.programMissing'));
  return bundle;
}

async function findProgram() {
  const bundle = await findFeltoBundle();
  return bundle && { file: process.execPath, version: bundle.version };
}

async function requireProgram() {
  const { version } = await requireBundle();
  return { file: process.execPath, version };
}

/** Returns the address of the platform. A setting that is not exactly an https origin is ignored. */
function resolveFeltoOrigin(): string {
  const { production, test } = FELTO_DESKTOP_LOGIN_ORIGINS;
  const isTest = getServiceEndpoints().getDeploymentEnvironment() === 'test';
  const override = process.env.NUVIKWORK_FELTO_ORIGIN?.trim();
  const origin = override || AppProfile.policy.feltoDesktopLogin(isTest ? test : production).origin;
  const url = URL.parse(origin);
  if (url?.protocol === 'https:' && url.origin === origin) return origin;
  const source = override ? 'environment' : 'profile';
  log.warn('Invalid Felto desktop login origin; using production default', { source });
  return production;
}
