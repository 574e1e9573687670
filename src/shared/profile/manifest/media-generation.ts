import type { MediaCapability } from '../schema/media.ts';

/** Lets the agent or the gateway choose among the models. */
function capability(models: MediaCapability['models']): MediaCapability {
  return { enabled: true, model: 'auto', models };
}

/** The selectable media models and what each of them supports. */
export const mediaGenerationPolicy = {
  image: capability([
    {
      id: 'image-model-a',
      aliases: [
        'nuvikwork/image-model-a',
        'gpt-image-2',
        'gpt-image2',
        'GPT Image 2',
        'Open Image 2',
      ],
      modes: ['generate', 'edit'],
      sizes: [
        '1024x1024',
        '1536x1024',
        '1024x1536',
        '2048x2048',
        '2048x1152',
        '3840x2160',
        '2160x3840',
        'auto',
      ],
      customSize: {
        multipleOf: 16,
        maxDimension: 3840,
        maxAspectRatio: 3,
        minPixels: 1024 * 640,
        maxPixels: 3840 * 2160,
      },
      qualities: ['low', 'medium', 'high', 'auto'],
      outputCountRange: { min: 1, max: 4 },
      outputFormats: ['png', 'jpeg', 'webp'],
      maskImageSupported: true,
    },
    {
      id: 'image-model-b',
      aliases: ['nuvikwork/image-model-b'],
      modes: ['generate', 'edit'],
      aspectRatios: [
        '1:1',
        '2:3',
        '3:2',
        '3:4',
        '4:3',
        '4:5',
        '5:4',
        '5:8',
        '9:16',
        '16:9',
        '9:21',
        '21:9',
        '1:2',
        '2:1',
      ],
      resolutions: ['1K', '2K', '4K'],
      webSearchSupported: true,
    },
  ]),
  video: capability([
    {
      id: 'video-model-a',
      aliases: ['seedance', 'nuvikwork/video-model-a'],
      modes: [
        'text_to_video',
        'image_to_video',
        'first_last_frame_to_video',
        'reference_images_to_video',
      ],
      resolutions: ['480p', '720p', '1080p', '4k'],
      aspectRatioSupported: true,
      generateAudioSupported: true,
      duration: { min: 4, max: 15 },
    },
    {
      id: 'brisko-1.0',
      aliases: ['brisko', 'torvane/brisko-1.0'],
      modes: ['text_to_video', 'image_to_video'],
      resolutions: ['720p', '1080p'],
      aspectRatioSupported: false,
      generateAudioSupported: false,
      duration: { min: 4, max: 15 },
    },
  ]),
  music: capability([{ id: 'music-model-a', aliases: ['minimax/music-model-a'] }]),
};
