import { AudioCodecError } from '../codec-error.ts';
import { OggOpusEncoder, RawOpusEncoder } from '../opus-encoders.ts';
import { PcmNormalizer } from '../pcm-normalizer.ts';
import type {
  AudioCodecs,
  AudioWorkerCommand,
  AudioWorkerFailure,
  AudioWorkerReply,
  AudioWorkerReport,
  UploadUnit,
} from '../types.ts';

const MAX_REPLY_BYTES = 65_536;
/** The inspector of raw streams expects this encoder delay. */
const RAW_LOOKAHEAD_SAMPLES = 104;

export type PostReply = (
  reply: AudioWorkerReply | AudioWorkerFailure,
  transfer: ArrayBuffer[],
) => void;

type Command = AudioWorkerCommand & { readonly id: number };
type Start = Extract<AudioWorkerCommand, { type: 'start' }>;

/**
 * Returns the message handler of an audio worker, which carries one stream in its life. Each command gets one reply. A
 * command that arrives while another one is handled is refused, and any other failure ends the stream.
 */
export function createWorkerHandler(
  load: () => Promise<AudioCodecs>,
  reply: PostReply,
): (command: Command) => Promise<void> {
  let normalizer: PcmNormalizer | undefined;
  let encoder: OggOpusEncoder | RawOpusEncoder | undefined;
  let hasEnded = false;
  let isBusy = false;
  let lastId = -1;

  function end(): void {
    hasEnded = true;
    normalizer?.dispose();
    encoder?.dispose();
    normalizer = undefined;
    encoder = undefined;
  }

  function start(codecs: AudioCodecs, { rate, channels, serial, format = 'ogg' }: Start): void {
    if (format !== 'ogg' && format !== 'raw')
      throw new AudioCodecError('AUDIO_INPUT', 'Worker 输出格式不合法');
    normalizer = new PcmNormalizer(codecs.resample, rate, channels);
    if (format === 'ogg') {
      encoder = new OggOpusEncoder(codecs.opus, serial);
      return;
    }
    encoder = new RawOpusEncoder(codecs.opus);
    if (encoder.lookaheadSamples !== RAW_LOOKAHEAD_SAMPLES)
      throw new AudioCodecError('AUDIO_CODEC', '编码延迟与登记参数不一致');
  }

  async function run(command: Command): Promise<Omit<AudioWorkerReply, 'id' | 'ok'>> {
    if (!Number.isSafeInteger(command.id) || command.id <= lastId)
      throw new AudioCodecError('AUDIO_INPUT', 'Worker命令序号不合法');
    lastId = command.id;
    switch (command.type) {
      case 'start':
        if (encoder || hasEnded) throw new AudioCodecError('AUDIO_STATE', 'Worker流不能重复创建');
        start(await load(), command);
        return { units: [], report: reportOf(normalizer!, encoder!) };
      case 'push':
      case 'finish': {
        if (!normalizer || !encoder)
          throw new AudioCodecError('AUDIO_STATE', 'Worker流未就绪或已结束');
        const isLast = command.type === 'finish';
        const samples = isLast ? normalizer.finish() : normalizer.push(command.channels);
        const units = encode(encoder, samples, isLast);
        const report = reportOf(normalizer, encoder);
        if (isLast) end();
        return { units, report };
      }
      case 'dispose':
        end();
        return { units: [] };
      default:
        throw new AudioCodecError('AUDIO_INPUT', 'Worker命令不支持');
    }
  }

  return async (command) => {
    const { id } = command;
    if (isBusy) {
      reply({ id, ok: false, error: 'AUDIO_BACKPRESSURE' }, []);
      return;
    }
    isBusy = true;
    try {
      const result = await run(command);
      reply(
        { id, ok: true, ...result },
        result.units.map(({ bytes }) => bytes.buffer),
      );
    } catch (error) {
      const code = error instanceof AudioCodecError ? error.code : 'AUDIO_CODEC';
      try {
        end();
      } finally {
        reply({ id, ok: false, error: code }, []);
      }
    } finally {
      isBusy = false;
    }
  };
}

function encode(
  encoder: OggOpusEncoder | RawOpusEncoder,
  samples: Int16Array,
  isLast: boolean,
): UploadUnit[] {
  const units: UploadUnit[] = [];
  const takeAll = (): void => {
    for (let unit = encoder.take(); unit; unit = encoder.take()) units.push(unit);
  };
  for (let start = 0; start < samples.length;) {
    const part = samples.subarray(start, start + encoder.frameCapacitySamples);
    encoder.push(part);
    start += part.length;
    takeAll();
  }
  if (isLast) {
    encoder.finish();
    takeAll();
  }
  if (units.reduce((sum, { bytes }) => sum + bytes.length, 0) > MAX_REPLY_BYTES)
    throw new AudioCodecError('AUDIO_BACKPRESSURE', 'Worker输出超过64KiB');
  return units;
}

function reportOf(
  normalizer: PcmNormalizer,
  encoder: OggOpusEncoder | RawOpusEncoder,
): AudioWorkerReport {
  return { ...normalizer.getReport(), encodedInputSamples: encoder.getStats().acceptedSamples };
}
