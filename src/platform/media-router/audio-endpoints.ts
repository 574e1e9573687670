import {
  defineEndpoint,
  type MediaEndpoint,
  type MediaValues,
  parameter,
  withoutAbsent,
} from './endpoint.ts';

const audioParameters = [
  parameter('audio_format', 'string', '"mp3", "wav", "pcm" or "flac"'),
  parameter('sample_rate', 'integer', 'Samples per second'),
  parameter('bitrate', 'integer', 'Bits per second'),
];

export function buildAudioEndpoints(): MediaEndpoint[] {
  const common = { inputTypes: ['text'], outputType: 'audio' } as const;
  return [
    defineEndpoint('minimax/music-model-a', 'generation', {
      ...common,
      description: 'Generate music from a description or from lyrics',
      parameters: [
        parameter('prompt', 'string', 'The style and mood', { maxLength: 2000 }),
        parameter('lyrics_prompt', 'string', 'The lyrics', { maxLength: 3500 }),
        parameter('lyrics_optimizer', 'boolean', 'Write the lyrics from the prompt'),
        ...audioParameters,
      ],
      validateRequest: validateMusicRequest,
      buildBody: buildMusicRequestBody,
    }),
    defineEndpoint('nuvikwork/speech-model-a', 'speech', {
      ...common,
      description: 'Read a text aloud',
      parameters: [
        parameter('prompt', 'string', 'The text to read', { required: true, maxLength: 10_000 }),
        parameter('voice_id', 'string', 'The name of the voice'),
        parameter('speed', 'number', 'The speed, where 1 is normal'),
        parameter('vol', 'number', 'The volume, where 1 is normal'),
        parameter('pitch', 'integer', 'The pitch, where 0 is normal'),
        parameter('emotion', 'string', 'Such as "calm" or "happy"'),
        parameter('language_boost', 'string', 'The language of the text'),
        parameter('english_normalization', 'boolean', 'Spell out numbers and abbreviations'),
        parameter('output_format', 'string', 'How the service returns the audio'),
        ...audioParameters,
      ],
      buildBody: buildSpeechRequestBody,
    }),
  ];
}

function validateMusicRequest({
  prompt,
  lyrics_prompt,
  lyrics_optimizer,
}: MediaValues): string | undefined {
  if ([prompt, lyrics_prompt].some((text) => typeof text === 'string' && text.trim()))
    return undefined;
  return lyrics_optimizer === true
    ? 'Missing --prompt: it is required when --lyrics-prompt is empty and --lyrics-optimizer is set.'
    : 'Missing --lyrics-prompt: provide it, or pass --prompt, or set --lyrics-optimizer to have lyrics generated from --prompt.';
}

function buildMusicRequestBody({
  audio_format,
  sample_rate,
  bitrate,
  ...rest
}: MediaValues): MediaValues {
  return withoutAbsent({
    ...rest,
    audio_setting: group({ format: audio_format, sample_rate, bitrate }),
  });
}

function buildSpeechRequestBody(values: MediaValues): MediaValues {
  const { voice_id, speed, vol, pitch, emotion, language_boost, ...rest } = values;
  const voice_setting = group({ voice_id, speed, vol, pitch, emotion, language_boost });
  return buildMusicRequestBody({ ...rest, voice_setting });
}

function group(values: MediaValues): MediaValues | undefined {
  const present = withoutAbsent(values);
  return Object.keys(present).length > 0 ? present : undefined;
}
