import * as z from 'zod/mini';

/** Answers with what the new task screen of one edition suggests. */
export const INDUSTRY_EDITION_HOME_PATH = '/api/client/v1/industry-editions/home';

const text = z.string().check(z.minLength(1));
const material = z.object({ url: z.string() });
const inputImage = z.object({
  name: z.string(),
  url: z.string(),
  content_type: z.optional(z.string()),
});

/** A suggested prompt, an example with its files, or something that others have made. */
export const industryHomeItemSchema = z.object({
  id: z.union([text, z.int()]),
  display_type: z.enum(['prompt', 'case', 'artifact']),
  title: text,
  prompt: z.string(),
  prompt_display: z.optional(z.string()),
  tags: z.optional(z.array(z.string())),
  summary: z.optional(z.string()),
  description: z.optional(z.string()),
  image: z.optional(material),
  image_url: z.optional(z.string()),
  video: z.optional(material),
  video_url: z.optional(z.string()),
  resources: z._default(z.array(z.looseObject({ kind: z.string() })), []),
  input_images: z._default(z.array(z.nullable(inputImage)), []),
  input_files: z._default(z.array(inputImage), []),
});

export const industryHomeSchema = z.object({
  title: z.string(),
  input_guide: z.optional(z.string()),
  tags: z.array(
    z.object({
      id: z.union([text, z.int()]),
      name: text,
      icon: z.optional(z.object({ url: z.string(), line_token: z.optional(z.string()) })),
      // An invalid item does not take the others with it.
      items: z._default(z.array(z.unknown()), []),
      complex_items: z._default(z.array(z.unknown()), []),
    }),
  ),
});

export type IndustryHomeItemRecord = z.infer<typeof industryHomeItemSchema>;

export interface CaseAsset {
  name: string;
  url: string;
  contentType?: string;
}

export interface IndustryHomeItem {
  id: string;
  displayType: IndustryHomeItemRecord['display_type'];
  title: string;
  prompt: string;
  promptDisplay?: string;
  tags?: string[];
  summary?: string;
  imageUrl?: string;
  videoUrl?: string;
  /** The first picture that an artifact was made from. */
  inputImageUrl?: string;
  resources: { kind: string }[];
  inputImages: CaseAsset[];
  inputFiles: CaseAsset[];
}

/** What the new task screen of an edition suggests. */
export interface IndustryHome {
  title: string;
  inputGuide?: string;
  tags: {
    id: string;
    name: string;
    iconUrl?: string;
    iconLineToken?: string;
    items: IndustryHomeItem[];
  }[];
}

/** What an example begins with. */
export interface IndustryCaseMaterials {
  text: string;
  images: DownloadedAsset[];
  files: DownloadedAsset[];
  resources: { kind: string }[];
}

export interface DownloadedAsset {
  name: string;
  mediaType: string;
  data: Uint8Array<ArrayBuffer>;
}
