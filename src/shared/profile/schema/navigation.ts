import * as z from 'zod';
import { isHttpsUrl, isHttpUrl } from '../urls.ts';
import type { SchemaKit } from './kit.ts';

const openModes = ['embedded', 'new-tab', 'external'] as const;

export type ProfileNavigation = z.output<ReturnType<typeof buildProfileNavigationSchema>>;
export type NavigationItem = Extract<ProfileNavigation['items'][number], { kind: 'item' }>;
export type Consultation = z.output<ReturnType<typeof buildConsultationSchema>>;

function localizedName({ object, name }: SchemaKit) {
  return object({ 'zh-CN': name, 'zh-TW': name.optional(), en: name });
}

function buildHttpUrlSchema({ text }: SchemaKit) {
  return text.refine(isHttpUrl, { error: '导航 URL 仅支持 HTTP 或 HTTPS', abort: true });
}

/** Builds the schema of a web application that opens inside the window. */
export function buildEmbeddedAppSchema(kit: SchemaKit) {
  const { object, name, text } = kit;
  const httpUrl = buildHttpUrlSchema(kit);
  const web = z.discriminatedUnion('kind', [
    z.object({ kind: z.literal('online'), url: httpUrl }),
    z.object({
      kind: z.literal('bundle'),
      key: text.min(1),
      url: httpUrl.refine(isHttpsUrl, '导航 URL 必须使用 HTTPS'),
      sha256: text.regex(/^[0-9a-f]{64}$/, 'sha256 必须为 64 位十六进制'),
      sizeBytes: z.int().positive(),
    }),
  ]);
  return object({
    route: name.max(32).regex(/^[a-z0-9]+(?:-[a-z0-9]+)*$/, '路由标识只允许小写字母、数字与连字符'),
    version: text.min(1).optional(),
    web,
  });
}

/** Builds the schema of the entries that an organisation adds to the sidebar. */
export function buildProfileNavigationSchema(kit: SchemaKit) {
  const { object, name } = kit;
  const httpUrl = buildHttpUrlSchema(kit);
  const embeddedApp = buildEmbeddedAppSchema(kit);
  const entry = { id: name, name, nameI18n: localizedName(kit).optional(), icon: name };

  const item = object({
    ...entry,
    kind: z.literal('item'),
    url: httpUrl.optional(),
    openMode: z.enum(openModes).optional(),
    embeddedApp: embeddedApp.optional(),
    webPlugin: embeddedApp.optional(),
  })
    // Older servers call the embedded app a web plugin.
    .transform(({ webPlugin, ...node }) => ({
      ...node,
      embeddedApp: node.embeddedApp ?? webPlugin,
    }))
    .superRefine((node, context) => {
      if (Boolean(node.url) === Boolean(node.openMode)) return;
      if (!node.url && node.embeddedApp) return;
      context.addIssue({
        code: 'custom',
        path: [node.url ? 'openMode' : 'url'],
        message: '导航入口的 url 与 openMode 必须同时提供',
      });
    });
  const group = object({ ...entry, kind: z.literal('group'), children: z.array(item).min(1) });

  return object({ items: z.array(z.discriminatedUnion('kind', [item, group])).min(1) });
}

/** Builds the schema of the consultation card in the feedback window. */
export function buildConsultationSchema({ object, options, name, flag, text }: SchemaKit) {
  const localized = options({ 'zh-CN': name, 'zh-TW': name, en: name });
  const tags = z.array(name);
  return object({
    enabled: flag,
    mode: z
      .enum(['default', 'official', 'custom'])
      .transform((mode) => (mode === 'official' ? 'default' : mode)),
    url: z.preprocess((url) => (url === '' ? undefined : url), text.refine(isHttpUrl).optional()),
    title: name.optional(),
    description: name.optional(),
    button: name.optional(),
    tags: tags.optional(),
    titleI18n: localized.optional(),
    descriptionI18n: localized.optional(),
    buttonI18n: localized.optional(),
    tagsI18n: options({ 'zh-CN': tags, 'zh-TW': tags, en: tags }).optional(),
  }).refine((card) => !card.enabled || card.mode !== 'custom' || card.url !== undefined, {
    path: ['url'],
    error: '启用自定义咨询时必须提供 URL',
  });
}

export function buildUserMenuItemSchema(kit: SchemaKit) {
  const { object, name, flag, text } = kit;
  return object({
    id: name,
    visible: flag,
    name: name.optional(),
    nameI18n: localizedName(kit).optional(),
    url: text.refine(isHttpUrl).optional(),
    icon: text.optional(),
    openMode: z.enum(openModes).optional(),
  }).refine((item) => !item.id.startsWith('custom-menu-') || Boolean(item.name && item.url), {
    error: '自定义菜单必须提供名称和 URL',
  });
}
