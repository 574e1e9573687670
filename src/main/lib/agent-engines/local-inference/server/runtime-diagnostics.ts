import { randomUUID } from 'node:crypto';
import type { Readable } from 'node:stream';
import { StringDecoder } from 'node:string_decoder';
import { stripVTControlCharacters } from 'node:util';
import { errorMessage } from '#shared/errors.ts';

export type OutputChannel = 'stdout' | 'stderr';

export interface LaunchRecord {
  backend: string;
  modelId: string;
  host: string;
  port: number;
  parameters: readonly string[];
}

/** One entry of the server's log. None contains a path of the installation, a secret or text of a conversation. */
export type DiagnosticRecord =
  | {
      type: 'performance' | 'lifecycle' | 'device-selection' | 'device-plan';
      [field: string]: unknown;
    }
  | { type: 'launch'; launch: LaunchRecord }
  | { type: 'output'; channel: OutputChannel; line: string };

export type DiagnosticObserver = (record: DiagnosticRecord) => void;

export interface OutputDrain {
  /** Passes on the last line, even if no line feed ended it. */
  flush(): void;
  dispose(): void;
}

const maxLineLength = 2000;
const maxTailLength = 8000;
/** Servers describe each request in several lines, most of which differ only in numbers. */
const maxInfoLines = 400;
const performanceWindowMs = 60_000;
const maxPerformanceRecords = 30;

const modelMemoryFailure = 'ggml: model memory allocation failed (ctx->mem_buffer is null)';
const deviceMemoryFailure =
  'ggml_vulkan: device memory allocation failed (VK_ERROR_OUT_OF_DEVICE_MEMORY)';
const modelMemoryPattern =
  /ctx->mem_buffer\b.{0,300}(?:null|failed)|insufficient memory \(attempted to allocate|(?:failed|unable) to allocate \S*\s?buffer|cudaMalloc failed: out of memory/i;
const deviceMemoryPattern =
  /\b(?:VK_ERROR_OUT_OF_DEVICE_MEMORY|ErrorOutOfDeviceMemory)\b|Device memory allocation of size \d+ failed/i;
const problemPattern = /error|fail|warn|abort|assert|unable|invalid|exceed|out of memory/i;
const timingPattern =
  /\b(prompt eval|eval) time\s*=\s*([\d.]+) ms\s*\/\s*(\d+) (?:tokens|runs).{0,200}?(?<![\d.])([\d.]+) tokens per second/;
const offloadPattern = /offloaded (\d+)\/(\d+) layers to GPU/;
/** The server's own timestamp, which would make every line a new one. */
const timestampPattern = /^\d+\.\d{2}\.\d{3}\.\d{3} /;
/** Starts a message of the server. Other lines go on with the message before them. */
const messagePattern =
  /^(?:\d+\.\d{2}\.\d{3}\.\d{3} |(?:[DEIW] )?(?:(?:common|ggml|gguf|llama|load)_\w+|main|(?:que|slot|srv) +\w+): )/;
/** The rest of the message is text of a conversation. JSON within JSON has backslashes before its quotes. */
const conversationPattern =
  /((?<!\w)(?:(?<!\\)\\*")?(?:content|messages|prompt)(?:\\*")?\s*[:=]\s*|\b(?:unparsed [\w -]{1,40} output|string not as expected|last read):\s*|\bgot exception:(?:(?!got exception:).)*?"message":\s*).*/i;
const secretPattern =
  /((?<!\w)(?:(?<!\\)\\*")?(?:api[-_]?keys?|authorization|password|secret|token)(?:\\*")?\s*[:=]\s*)(?:\\+".*?(?<!\\)\\+"|"(?:[^"\\]|\\.)*"|[^\s,;]+)/gi;

/** Collects what one launch of the server writes. A later launch has its own instance. */
export class RuntimeDiagnostics {
  readonly diagnosticRunId = randomUUID();
  readonly diagnosticStartedAt: number;
  readonly #observe: DiagnosticObserver;
  readonly #now: () => number;
  readonly #redactions: readonly RegExp[];
  readonly #infoLines = new Set<string>();
  #performanceWindowStartedAt: number;
  #performanceCount = 0;
  #suppressedPerformanceCount = 0;
  #launchEvidence: { gpuLayers: number; layers: number } | undefined;
  #tail = '';
  #isTruncated = false;
  #hasMemoryFailure = false;
  /** The channels on which text of a conversation may go on in the next line. */
  readonly #conversationChannels = new Set<OutputChannel>();

  /** `paths` are the texts that no record may contain. */
  constructor(paths: readonly string[], observe: DiagnosticObserver, now: () => number) {
    this.#observe = (record) => {
      try {
        observe(record);
      } catch {
        // A full disk must not end the server.
      }
    };
    this.#now = now;
    this.diagnosticStartedAt = now();
    this.#performanceWindowStartedAt = this.diagnosticStartedAt;
    this.#redactions = toRedactionPatterns(paths);
  }

  get hasMemoryFailure(): boolean {
    return this.#hasMemoryFailure;
  }

  /** The last lines of the output, for the description of a failure. */
  get tail(): string {
    return (this.#isTruncated ? '...' : '') + this.#tail.trim();
  }

  record(type: 'lifecycle' | 'device-selection' | 'device-plan', fields: object): void {
    this.#observe({ type, ...this.#stamp(), ...fields });
  }

  recordFailure(type: 'device-selection' | 'device-plan', error: unknown): void {
    const reason = sanitizeRuntimeDiagnosticLine(errorMessage(error), this.#redactions);
    this.record(type, { failure: reason });
  }

  recordLaunch(launch: LaunchRecord): void {
    const parameters = launch.parameters.map((text) => redact(text, this.#redactions));
    this.#observe({ type: 'launch', launch: { ...launch, parameters } });
  }

  addLine(channel: OutputChannel, text: string): void {
    const clean = sanitizeRuntimeDiagnosticLine(text, this.#redactions);
    const line = clean.replace(timestampPattern, '');
    const isMemoryFailure = line === modelMemoryFailure || line === deviceMemoryFailure;
    if (isMemoryFailure) this.#hasMemoryFailure = true;
    if (messagePattern.test(clean)) this.#conversationChannels.delete(channel);
    const isConversation = this.#conversationChannels.has(channel) && !isMemoryFailure;
    if (line === '' || isConversation) return;
    if (conversationPattern.test(text)) this.#conversationChannels.add(channel);
    const tail = `${this.#tail}${line}\n`;
    if (tail.length > maxTailLength) this.#isTruncated = true;
    this.#tail = tail.slice(-maxTailLength);
    if (this.#addTiming(line)) return;
    const [, gpuLayers, layers] = offloadPattern.exec(line) ?? [];
    if (layers && !this.#launchEvidence) {
      this.#launchEvidence = { gpuLayers: Number(gpuLayers), layers: Number(layers) };
      this.record('lifecycle', { event: 'model-placed', ...this.#launchEvidence });
    }
    if (!problemPattern.test(line)) {
      if (this.#infoLines.size >= maxInfoLines || this.#infoLines.has(line)) return;
      this.#infoLines.add(line);
    }
    this.#observe({ type: 'output', channel, line });
  }

  /** Reports how fast a request was. Beyond a number in each minute, requests are only counted. */
  #addTiming(line: string): boolean {
    const [, stage, durationMs, tokens, tokensPerSecond] = timingPattern.exec(line) ?? [];
    if (!stage) return false;
    const now = this.#now();
    if (now - this.#performanceWindowStartedAt >= performanceWindowMs) {
      this.#performanceWindowStartedAt = now;
      this.#performanceCount = 0;
    }
    if (this.#performanceCount >= maxPerformanceRecords) {
      this.#suppressedPerformanceCount++;
      return true;
    }
    this.#performanceCount++;
    this.#observe({
      type: 'performance',
      ...this.#stamp(),
      stage: stage === 'eval' ? 'answer' : 'prompt',
      durationMs: Number(durationMs),
      tokens: Number(tokens),
      tokensPerSecond: Number(tokensPerSecond),
      ...(this.#suppressedPerformanceCount > 0 && { suppressed: this.#suppressedPerformanceCount }),
    });
    this.#suppressedPerformanceCount = 0;
    return true;
  }

  #stamp(): { runId: string; elapsedMs: number } {
    const elapsedMs = Math.round(this.#now() - this.diagnosticStartedAt);
    return { runId: this.diagnosticRunId, elapsedMs };
  }
}

/** Reads a stream line by line until it is disposed. Returns nothing for a program without that stream. */
export function drainDiagnostics(
  stream: Readable | null | undefined,
  channel: OutputChannel,
  addLine: (channel: OutputChannel, line: string) => void,
): OutputDrain | undefined {
  if (!stream) return undefined;
  const decoder = new StringDecoder('utf8');
  let rest = '';
  let isFlushed = false;
  const add = (text: string): void => {
    const lines = (rest + text).split(/\r?\n/);
    rest = lines.pop() ?? '';
    for (const line of lines) addLine(channel, line);
    for (; rest.length > maxLineLength; rest = rest.slice(maxLineLength)) {
      addLine(channel, rest.slice(0, maxLineLength));
    }
  };
  const onData = (chunk: Buffer): void => add(decoder.write(chunk));
  const onError = (error: unknown): void =>
    addLine(channel, `stream error: ${errorMessage(error)}`);
  stream.on('data', onData).on('error', onError).resume();
  return Object.freeze({
    flush() {
      if (isFlushed) return;
      isFlushed = true;
      add(decoder.end());
      if (rest !== '') addLine(channel, rest);
      rest = '';
    },
    dispose() {
      stream.off('data', onData).off('error', onError);
      // Errors that come later have nobody to tell, but would end the application.
      stream.on('error', () => {});
    },
  });
}

/** Returns the line without control characters, paths of the installation, secrets and text of a conversation. */
export function sanitizeRuntimeDiagnosticLine(
  line: string,
  redactions: readonly RegExp[] = [],
): string {
  const plain = stripVTControlCharacters(line)
    // oxlint-disable-next-line no-control-regex
    .replaceAll(/[\0-\x1f\x7f-\x9f]/g, '?')
    .trim();
  const clean = redact(plain, redactions)
    .replaceAll(/(\bbearer\s+)\S+/gi, '$1<redacted>')
    .replaceAll(secretPattern, '$1<redacted>')
    .replace(conversationPattern, '$1<redacted>');
  if (deviceMemoryPattern.test(clean)) return deviceMemoryFailure;
  if (modelMemoryPattern.test(clean)) return modelMemoryFailure;
  return clean.length > maxLineLength ? `${clean.slice(0, maxLineLength - 3)}...` : clean;
}

/** Returns the patterns that find the paths, longest first, however their separators are written. */
export function toRedactionPatterns(paths: readonly string[]): readonly RegExp[] {
  return [...new Set(paths)]
    .filter((text) => text !== '')
    .toSorted((one, other) => other.length - one.length)
    .map((text) => {
      const segments = text
        .split(/[\\/]+/)
        .map((name) => name.replaceAll(/[$()*+.?[\]^{|}]/g, String.raw`\$&`));
      return new RegExp(segments.join(String.raw`[\\/]+`), 'gi');
    });
}

function redact(text: string, redactions: readonly RegExp[]): string {
  return redactions.reduce((clean, pattern) => clean.replaceAll(pattern, '<redacted-path>'), text);
}

/** Names what the model runs on, as far as the arguments and the names of the runtime tell. */
export function classifyRuntimeBackend(
  launch: { manifest: { id: string; runtime: { id: string } } },
  args: readonly string[],
): string {
  const valueOf = (name: string): string | undefined =>
    args.includes(name) ? args[args.indexOf(name) + 1] : undefined;
  const device = valueOf('--device')?.toLowerCase() ?? '';
  for (const backend of ['cuda', 'vulkan']) if (device.startsWith(backend)) return backend;
  const names = `${launch.manifest.id} ${launch.manifest.runtime.id}`.toLowerCase();
  for (const backend of ['opencl-adreno', 'cuda', 'vulkan']) {
    if (names.includes(backend)) return backend;
  }
  return names.includes('cpu') || valueOf('--n-gpu-layers') === '0' ? 'cpu' : 'runtime-default';
}

/** Writes each record to the error output. */
export const writeDiagnosticRecord: DiagnosticObserver = (record) => {
  process.stderr.write(
    `[local-inference] llama.cpp ${describeDiagnosticRecord(record)}\n`,
    () => {},
  );
};

export function describeDiagnosticRecord(record: DiagnosticRecord): string {
  if (record.type === 'output') return `${record.channel}: ${record.line}`;
  if (record.type !== 'launch') return JSON.stringify(record);
  const { backend, modelId, host, port, parameters } = record.launch;
  return `launch backend=${backend} model=${modelId} host=${host}:${port} parameters=${parameters.join(' ')}`;
}
