import type { Texts } from '#shared/locale/texts.ts';

export const pageTexts = {
  'businessPage.title': { en: 'Business page', zh: '业务页面' },
  'businessPage.failed': { en: 'This page can’t be opened', zh: '无法打开此页面' },
  'businessPage.failed.text': {
    en: 'Check your connection, then try again.',
    zh: '请检查网络连接，然后重试。',
  },
  'businessPage.refused': {
    en: 'You could not be signed in to this page',
    zh: '无法让您登录此页面',
  },
  'businessPage.refused.target-invalid': {
    en: 'The link does not lead to a page of this application.',
    zh: '此链接未指向该应用的页面。',
  },
  'businessPage.refused.auto-login': {
    en: 'Automatic sign-in is not available now. You can open the page and sign in there.',
    zh: '自动登录暂不可用。您可以打开页面并在其中登录。',
  },
  'businessPage.refused.forbidden': {
    en: 'Your account has no access to it. Ask your administrator.',
    zh: '您的账号无权访问此页面，请联系管理员。',
  },
  'businessPage.refused.invalid': {
    en: 'The application has not accepted the request. You can open the page and sign in there.',
    zh: '该应用未接受登录请求。您可以打开页面并在其中登录。',
  },
  'businessPage.refused.failed': {
    en: 'The sign-in has failed. Try again, or open the page and sign in there.',
    zh: '登录失败。请重试，或打开页面并在其中登录。',
  },
  'businessPage.openDirectly': { en: 'Open without signing in', zh: '不登录直接打开' },
  'businessPage.unclaimed': {
    en: 'This page no longer opens here',
    zh: '此页面不再于此处打开',
  },
  'businessPage.unclaimed.text': {
    en: 'Your organisation has changed which pages open in the application.',
    zh: '您的组织已更改可在应用内打开的页面。',
  },
  'businessPage.openOutside': { en: 'Open in the browser', zh: '在浏览器中打开' },
} satisfies Texts;
