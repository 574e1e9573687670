import { AppStructureError } from '#shared/apps/structure.ts';
import { isRecord } from '#shared/json.ts';
import type { AppPackageError } from '../packages/errors.ts';

const versionForm = 'must be a version such as "1.0.0"';
const lineForm = 'must be one line of at most 120 characters';
/** What is expected in the manifest, by key path without the numbers of list entries. */
const expectations: Readonly<Record<string, string>> = {
  manifestVersion: 'must be 4, and "type" must be "nuvikwork-app"',
  id: 'must be lower-case words with dots between them, such as "com.example.notes"',
  version: versionForm,
  name: lineForm,
  author: lineForm,
  displayName: 'must have exactly "en" and "zh", each at most 80 characters long',
  'runtime.minVersion': versionForm,
  'runtime.service.entry': 'must be "dist/service.mjs"',
  'runtime.service.activation': 'must be "onDemand" or "startup"',
  'runtime.service.retention': 'must be "idle" or "resident"',
  'capabilities.views.id': 'must be a word that no other view has',
  'capabilities.views.title': lineForm,
  'capabilities.views.resourceUri':
    'must be "ui://nkapp.<id of the application>/<file in the folder ui>.html"',
};

const limitTexts: Readonly<Record<string, string>> = {
  maxEntries: 'has too many files',
  maxPathLength: 'has a file with too long a path',
  maxPathDepth: 'has folders nested too deeply',
  maxManifestBytes: 'has a manifest or a tool catalog of more than 1 MB',
};

/** Says to the author of a package what is wrong with it. `manifest` is the content of manifest.json. */
export function describeFault(
  { code, details, cause, message }: AppPackageError,
  manifest: unknown,
): string {
  const { field = '', packagePath = '', limit } = details;
  if (code === 'APP_PACKAGE_MANIFEST_MISSING') return 'The folder has no manifest.json.';
  if (code === 'APP_PACKAGE_DECLARED_ARTIFACT_MISSING') {
    return `The file ${packagePath} is missing. “${field}” in manifest.json needs it.`;
  }
  if (code === 'APP_PACKAGE_ARCHIVE_LIMIT_EXCEEDED') {
    return `The application ${limitTexts[limit ?? ''] ?? 'is too large'}.`;
  }
  if (code === 'APP_PACKAGE_UNSAFE_ENTRY') {
    return `The name of ${packagePath} does not work on every system. Rename the file.`;
  }
  if (code !== 'APP_PACKAGE_MANIFEST_INVALID') return message;
  if (field.endsWith('.json')) return `${field} is not valid JSON.`;
  if (cause instanceof AppStructureError) {
    const catalog = field === 'runtime.toolCatalog' && readField(manifest, field);
    return `${typeof catalog === 'string' ? catalog : 'manifest.json'}: ${cause.message}.`;
  }
  if (readField(manifest, field) === undefined) return `manifest.json: “${field}” is missing.`;
  const expectation = expectations[field.replaceAll(/\.\d+(?=\.|$)/g, '')];
  return `manifest.json: “${field}” ${expectation ?? 'does not belong there or has a wrong value'}.`;
}

function readField(manifest: unknown, field: string): unknown {
  return field
    .split('.')
    .reduce<unknown>(
      (value, key) =>
        isRecord(value) || Array.isArray(value) ? Reflect.get(value, key) : undefined,
      manifest,
    );
}
