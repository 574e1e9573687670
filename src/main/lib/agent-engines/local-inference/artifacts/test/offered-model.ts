import { writeFileSync } from 'node:fs';
import path from 'node:path';
import { buildZip } from '#main/lib/system/test/archives.ts';
import { temporaryDirectory } from '#test/temporary.ts';
import { windowsProgram } from '../../test/runtime-files.ts';
import { manifestForTarget, type ModelSource } from '../model-manifest.ts';
import { readModelSource } from '../model-source.ts';
import type { ArtifactManifest } from '../types.ts';

export const runtimeFileName = 'llama-b7000-bin-win-cpu-x64.zip';
export const modelFileName = 'Small-Model.gguf';

/** Creates a folder with a model and a server for Windows, as users name it in the settings. */
export async function offerModel({
  model = 'weights '.repeat(20_000),
}: { model?: string | Buffer } = {}): Promise<{
  folder: string;
  source: ModelSource;
  manifest: ArtifactManifest;
}> {
  const folder = temporaryDirectory();
  const archive = await buildZip({
    'llama-server.exe': windowsProgram('true'),
    'lib/ggml.dll': 'library',
  });
  writeFileSync(path.join(folder, runtimeFileName), archive);
  writeFileSync(path.join(folder, modelFileName), model);
  const source = await readModelSource(folder, { fetch });
  return { folder, source, manifest: manifestForTarget(source, 'x64', 'cpu') };
}
