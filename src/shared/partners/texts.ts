import type { Texts } from '#shared/locale/texts.ts';

export const pageTexts = {
  'partners.canvas': { en: 'Canvas', zh: '创意画布' },
  'partners.materials': { en: 'Materials', zh: '素材库' },
  'partners.unavailable': { en: 'This page is not available', zh: '此页面当前不可用' },
  'partners.unavailable.text': {
    en: 'The site cannot be reached, or your account may not use it. Try again, or ask your organisation.',
    zh: '无法连接该网站，或您的账号没有使用权限。请重试，或联系您的组织。',
  },
  'partners.noMember': {
    en: 'You are not a member of this library yet, so some materials may be missing.',
    zh: '您还不是该素材库的成员，部分素材可能无法显示。',
  },
  'partners.members': { en: 'Members', zh: '成员' },
  'partners.members.search': { en: 'Search members', zh: '搜索成员' },
  'partners.members.none': { en: 'Nobody found', zh: '未找到成员' },
  'partners.members.unavailable': {
    en: 'The members cannot be loaded right now.',
    zh: '目前无法加载成员。',
  },
} satisfies Texts;
