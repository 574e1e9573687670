import type { AsyncBridgeMethod } from '../async-methods.ts';
import { resolveLocalSkillId } from '../skill-items.ts';
import { resolveCliError, resolveUploadError } from '../skill-errors.ts';
import type { BridgeHost } from '../bridge-host.ts';
import { type BridgeHandlers, type BridgeParams, readText, requireText } from '../protocol.ts';
import { findBuiltinManagedSkill } from './skill-changes.ts';

type Send = (event: string, payload: unknown) => void;
type ReportProgress = (stage: 'installing' | 'downloading', message: string) => void;

/** The methods that answer at once and report what they do in events. */
export function createSkillInstallMethods(
  host: BridgeHost,
  send: Send,
  { entrySource }: { entrySource?: string } = {},
): BridgeHandlers {
  const { marketplace, skills } = host.rpc;

  /**
   * Runs the work in the background. Exactly one event tells the page how it ended. The timer lets the reply
   * arrive before the first event.
   */
  const accept = (
    method: AsyncBridgeMethod,
    work: (report: ReportProgress) => Promise<unknown>,
    explain: (error: unknown) => string,
  ) => {
    const requestId = crypto.randomUUID();
    const complete = (result: object) => send(`${method}:complete`, { requestId, ...result });
    setTimeout(() => {
      work((stage, message) => send(`${method}:progress`, { requestId, stage, message })).then(
        (data) => {
          complete({ success: true, data });
          return host.refresh('skills');
        },
        (error: unknown) => complete({ success: false, error: explain(error) }),
      );
    }, 0);
    return { accepted: true, requestId };
  };
  const explainCli = (displayName: string) => (error: unknown) =>
    resolveCliError(error, host.localizeSkillError, displayName);

  return {
    'skill.jorlKitInstall': (params) => {
      const { name, version, displayName } = readPackage(params);
      return accept(
        'skill.jorlKitInstall',
        async (report) => {
          report('installing', `Installing ${displayName} via Xepo CLI...`);
          await skills.xepoSkillInstall.mutate({
            skillName: name,
            version,
            displayName,
            ...(entrySource && { entrySource }),
          });
          return queryInstallResult(host, name);
        },
        explainCli(displayName),
      );
    },

    'skill.update': (params) => {
      const { name, version, displayName } = readPackage(params);
      const folderName = resolveLocalSkillId(name);
      return accept(
        'skill.update',
        async (report) => {
          if (await findBuiltinManagedSkill(host, folderName)) {
            report('downloading', `Updating builtin skill ${displayName}...`);
            await skills.updateBuiltin.mutate({ folderName });
          } else {
            report('downloading', `Updating ${displayName} via Xepo CLI...`);
            await skills.xepoSkillInstall.mutate({ skillName: name, version, displayName });
          }
          return queryInstallResult(host, folderName);
        },
        explainCli(displayName),
      );
    },

    'skill.installFromZip': (params) => {
      const skillName = readText(params, 'skillName');
      const request = {
        zipBase64: readText(params, 'zipBase64') ?? '',
        shareId: readText(params, 'shareId') ?? '',
        skillId: readText(params, 'skillId'),
      };
      return accept(
        'skill.installFromZip',
        async (report) => {
          report('installing', `Installing shared skill${skillName ? ` ${skillName}` : ''}...`);
          const { shareId, zipBase64 } = request;
          const pending = host.pendingShare?.();
          const isPending = pending?.shareId === shareId;
          const installed = isPending
            ? await marketplace.installEnterpriseSkillShare.mutate({ ...pending, zipBase64 })
            : await skills.installFromZipBase64.mutate(request);
          if (installed.success !== true) throw new InstallationFailed();
          // Otherwise the page would offer the skill again whenever it is opened.
          if (isPending) host.finishShareDelivery?.();
          const { folderName, name, version } = installed;
          return { skill_id: folderName, name, version };
        },
        (error) =>
          error instanceof InstallationFailed
            ? error.message
            : resolveUploadError(error, host.localizeSkillError, skillName),
      );
    },
  };
}

/** The procedure has answered without success. */
class InstallationFailed extends Error {
  constructor() {
    super('Installation failed');
  }
}

function readPackage(params: BridgeParams) {
  const name = requireText(params, 'name');
  const displayName = readText(params, 'displayName') ?? name;
  return { name, displayName, version: readText(params, 'version') };
}

/** Describes a skill that was just installed. It never fails, because the installation has succeeded. */
export async function queryInstallResult({ rpc }: Pick<BridgeHost, 'rpc'>, id: string) {
  const installed = await rpc.skills.list.query().catch(() => []);
  const skill = installed.find(({ folderName, name }) => (folderName || name) === id);
  if (!skill) return { skill_id: id, name: id };
  return {
    skill_id: skill.folderName || skill.name,
    version: skill.version,
    name: skill.name,
    displayName: skill.nameZh ?? skill.name,
    install_path: skill.path,
    central_path: skill.path,
    channelSkillId: skill.marketSkillId,
  };
}
