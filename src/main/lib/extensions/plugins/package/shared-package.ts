import { readFile } from 'node:fs/promises';
import { CodedError, errorCode } from '#shared/errors.ts';
import { IS_LOCAL_IDENTITY_PHASE1A } from '#shared/identity-phase.ts';
import { parseSkillMd, skillDocumentPath } from '../../skills/skill-document.ts';
import { findPluginManifest, parseManifest } from './manifest.ts';

/**
 * Returns whether the package may be used from a directory of the user. An organisation's package may not: it must
 * come from the extensions of the identity that it was delivered to.
 */
export async function isSharedExtensionPackage(
  directory: string,
  kind: 'skills' | 'plugins',
  isIdentityMode = IS_LOCAL_IDENTITY_PHASE1A,
): Promise<boolean> {
  if (!isIdentityMode) return true;
  return kind === 'skills' ? isSharedSkill(directory) : isSharedPlugin(directory);
}

/** Throws if the package belongs to an organisation. */
export async function assertSharedExtensionPackage(
  directory: string,
  kind: 'skills' | 'plugins',
): Promise<void> {
  if (await isSharedExtensionPackage(directory, kind)) return;
  throw new CodedError('PLUGIN_MANAGED_BY_ORGANIZATION', {
    message: 'The package is managed by an organisation',
  });
}

async function isSharedSkill(directory: string): Promise<boolean> {
  const text = await readIfThere(skillDocumentPath(directory));
  if (text === undefined) return true;
  const { data } = parseSkillMd(text);
  const isManaged =
    data.install_source === 'enterprise-market' ||
    Object.keys(data).some((key) => key.startsWith('enterprise_'));
  return !isManaged;
}

async function isSharedPlugin(directory: string): Promise<boolean> {
  const file = await findPluginManifest(directory);
  if (!file) return true;
  const manifest = parseManifest(await readFile(file, 'utf8'));
  return manifest !== undefined && !Object.hasOwn(manifest, 'dovriEnterprise');
}

async function readIfThere(file: string): Promise<string | undefined> {
  try {
    return await readFile(file, 'utf8');
  } catch (error) {
    if (errorCode(error) === 'ENOENT') return undefined;
    throw error;
  }
}
