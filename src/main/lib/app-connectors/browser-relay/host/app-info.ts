import { relayCapabilities } from '#shared/app-connectors/browser-relay.ts';
import type { PublishedDeployment } from '../deployment/extension-deployment.ts';

interface Sources {
  appName: string;
  version: string;
  /** The commit that the application was built from, or empty text. */
  commitId: string;
  deployment: PublishedDeployment | undefined;
  user: { name?: string | null; email?: string | null; imageUrl?: string | null } | null;
}

/** Returns what extensions are told about the application. */
export function buildAppInfoSnapshot({ appName, version, commitId, deployment, user }: Sources) {
  return {
    appName,
    version,
    commitHash: /^[\da-f]{40}$/i.test(commitId) ? commitId.slice(0, 8) : '',
    ...(deployment && {
      browserConnectorVersion: deployment.version,
      browserConnectorInstallSourceId: deployment.installSourceId,
    }),
    relayCapabilities: Object.values(relayCapabilities),
    user: user && {
      name: user.name ?? null,
      email: user.email ?? null,
      imageUrl: user.imageUrl ?? null,
    },
  };
}
