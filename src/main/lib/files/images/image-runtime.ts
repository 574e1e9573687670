import { readFile, writeFile } from 'node:fs/promises';
import path from 'node:path';
import * as z from 'zod';
import { createCategoryLogger } from '#main/lib/logging/logger.ts';
import { readProgramOutput } from '#main/lib/system/program-output.ts';
import { runProgram } from '#main/lib/system/run-program.ts';
import { withTemporaryDirectory } from '#main/lib/system/temporary-directory.ts';
import { errorMessage } from '#shared/errors.ts';
import { type ImageRuntimePaths, resolveImageRuntimePaths } from './runtime-paths.ts';
import { Slots } from '#shared/async/slots.ts';

/** An absolute path, or the bytes. */
type ImageSource = string | Uint8Array;

interface Job {
  operation: string;
  source: ImageSource;
  inputName?: string;
  otherFiles?: Record<string, string>;
  outputName?: string;
}

const IMAGE_RUNTIME_TIMEOUT_MS = 30_000;
const log = createCategoryLogger('ImageRuntime');

const metadataSchema = z.object({
  format: z.string(),
  width: z.number(),
  height: z.number(),
  orientation: z.number().optional(),
  pages: z.number().optional(),
  xmp: z
    .string()
    .transform((text) => Buffer.from(text, 'base64'))
    .optional(),
});

/** Decodes images in a child process with a pixel budget, so that a crafted file cannot end the application. */
export class ImageRuntime {
  readonly #paths: ImageRuntimePaths;
  readonly #slots = new Slots({ concurrency: 2, maxPending: 64 });
  readonly #stopped = new AbortController();

  constructor(deps: { paths: ImageRuntimePaths }) {
    this.#paths = deps.paths;
  }

  async validateImageDecodable(source: ImageSource): Promise<void> {
    await this.#run({ operation: 'validate-image', source });
  }

  /** Throws unless every frame decodes. */
  async validateAnimatedGif(source: Uint8Array): Promise<void> {
    await this.#run({ operation: 'validate-gif', source, inputName: 'input.gif' });
  }

  /** Returns the first page. */
  convertImageFileToPng(source: ImageSource): Promise<Buffer> {
    return this.#run({ operation: 'convert-tiff', source, outputName: 'output.png' });
  }

  async inspectWatermarkImage(source: Uint8Array): Promise<z.infer<typeof metadataSchema>> {
    const json = await this.#run({
      operation: 'watermark-inspect',
      source,
      outputName: 'metadata.json',
    });
    return metadataSchema.parse(JSON.parse(json.toString()));
  }

  /** Returns the upright image in its own format, with the watermark over it and the XMP packet in it. */
  compositeWatermarkImage(source: Uint8Array, watermarkSvg: string, xmp: string): Promise<Buffer> {
    const otherFiles = { 'watermark.svg': watermarkSvg, 'source.xmp': xmp };
    return this.#run({
      operation: 'watermark-composite',
      source,
      otherFiles,
      outputName: 'output.image',
    });
  }

  /** Returns four bytes for each pixel. A large image is scaled down. */
  decodeBitmap(source: Uint8Array): Promise<Buffer> {
    return this.#run({ operation: 'bitmap', source, outputName: 'output.raw' });
  }

  /** Returns the first page as a PNG image. */
  renderPdfThumbnail(source: string): Promise<Buffer> {
    return this.#run({ operation: 'pdf-thumbnail', source, outputName: 'output.png' });
  }

  /** Returns the first page, slide or sheet as a PNG image. */
  renderOfficeThumbnail(source: string): Promise<Buffer> {
    return this.#run({ operation: 'office-thumbnail', source, outputName: 'output.png' });
  }

  /** Ends the running workers, and fails their callers and all later ones. */
  stop(): void {
    this.#stopped.abort();
  }

  async #run({
    operation,
    source,
    inputName = 'input.image',
    otherFiles,
    outputName,
  }: Job): Promise<Buffer> {
    await this.#slots.acquire(this.#stopped.signal);
    try {
      return await withTemporaryDirectory('image-runtime-', async (directory) => {
        const at = (name: string): string => path.join(directory, name);
        const isPath = typeof source === 'string';
        const files = { ...otherFiles, ...(!isPath && { [inputName]: source }) };
        for (const [name, content] of Object.entries(files)) {
          await writeFile(at(name), content, { mode: 0o600 });
        }
        const output = outputName && at(outputName);
        await this.#runLinuxImageRuntime(
          operation,
          isPath ? source : at(inputName),
          directory,
          output,
        );
        return output ? readFile(output) : Buffer.alloc(0);
      });
    } finally {
      this.#slots.release();
    }
  }

  async #runLinuxImageRuntime(
    operation: string,
    input: string,
    directory: string,
    output?: string,
  ): Promise<void> {
    const { runtimeRoot, executable, workerPath } = this.#paths;
    const { LANG, LC_ALL, LC_CTYPE, TZ } = process.env;
    const own = {
      NUVIKWORK_LINUX_IMAGE_RUNTIME_ROOT: runtimeRoot,
      TMPDIR: directory,
      VIPS_NOVECTOR: '1',
    };
    try {
      await readProgramOutput(
        runProgram,
        executable,
        [workerPath, operation, input, ...(output ? [output] : [])],
        {
          cwd: directory,
          env: { ...own, LANG, LC_ALL, LC_CTYPE, TZ },
          timeout: IMAGE_RUNTIME_TIMEOUT_MS,
          signal: this.#stopped.signal,
        },
      );
    } catch (error) {
      log.warn('Linux image runtime operation failed', { operation, error: errorMessage(error) });
      throw error;
    }
  }
}

let runtime: ImageRuntime | undefined;

export function getImageRuntime(): ImageRuntime {
  if (!runtime) {
    runtime = new ImageRuntime({ paths: resolveImageRuntimePaths() });
    process.once('exit', () => runtime?.stop());
  }
  return runtime;
}
