import { mkdirSync, readFileSync, renameSync } from 'node:fs';
import path from 'node:path';
import { onTestFinished } from 'vitest';
import { captureLocalIdentityScope, getChatIdentityScope } from '#main/auth/identity/scope.ts';
import { identityHash } from '#main/lib/data/paths/path-layout.ts';
import { silentLogger } from '#shared/logger.ts';
import { installTestIdentity, testIdentityScope } from '#test/identity.ts';
import { temporaryDirectory } from '#test/temporary.ts';
import { IdentityExtensionStore } from '../../identity-extensions/identity-extension-store.ts';
import { PluginDirectories } from '../plugin-roots.ts';
import { PluginService } from '../plugin-service.ts';
import { writeTree } from './plugins.ts';

type ServiceDeps = ConstructorParameters<typeof PluginService>[0];

/** Opens a plugin service on an empty home. "owner" is signed in until the test ends. */
export function openPlugins(overrides: Partial<ServiceDeps> = {}) {
  const home = temporaryDirectory();
  onTestFinished(installTestIdentity());
  const scope = testIdentityScope();
  const ownDirectory = (identityKey: string): string =>
    path.join(home, identityHash(identityKey).slice(0, 8));
  const extensions = new IdentityExtensionStore({
    root: (identityKey) => path.join(ownDirectory(identityKey), 'extensions'),
  });
  const directories = new PluginDirectories({
    extensions,
    personalDirectory: (name, owner) => path.join(ownDirectory(owner!.identityKey), name),
    captureScope: () => captureLocalIdentityScope(getChatIdentityScope()),
  });
  const changes: string[] = [];
  const shown: string[] = [];
  const trash = path.join(home, 'trash');
  const service = new PluginService({
    directories,
    approvals: { approvePackageDirectory: async () => undefined },
    withSourceWrite: (_root, write) => write(),
    deviceDirectory: () => path.join(home, 'device'),
    captureMarket: (code) => ({
      code,
      cacheKey: code,
      isIdentityCurrent: () => true,
      isCurrent: () => true,
      assertCurrent: () => {},
    }),
    showInFolder: async (directory) => void shown.push(directory),
    publishChange: async (reason) => void changes.push(reason),
    async moveToTrash(directory, name) {
      mkdirSync(trash, { recursive: true });
      renameSync(directory, path.join(trash, name));
    },
    log: silentLogger,
    ...overrides,
  });
  const roots = directories.personalRoots(scope);
  return {
    home,
    trash,
    scope,
    service,
    extensions,
    directories,
    roots,
    changes,
    shown,
    install: (folderName: string, files: Record<string, string | object>, root = roots.market) =>
      writeTree(path.join(root, folderName), files),
    readManifest: (directory: string): unknown =>
      JSON.parse(readFileSync(path.join(directory, '.claude-plugin/plugin.json'), 'utf8')),
  };
}
