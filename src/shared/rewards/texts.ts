import type { Texts } from '#shared/locale/texts.ts';

export const pageTexts = {
  'referral.title': { en: 'Invite friends', zh: '邀请好友' },
  'referral.text': {
    en: 'Invite others and get a reward when they begin to work with the app.',
    zh: '邀请他人使用，他们开始使用后您即可获得奖励。',
  },
  'referral.page': { en: 'Referral programme', zh: '邀请计划' },
  'referral.unavailable': {
    en: 'The referral programme is not available at the moment.',
    zh: '邀请计划暂时不可用。',
  },
  'referral.unbound': {
    en: 'Authorise your cloud account, so that your rewards reach you.',
    zh: '请授权您的云账号，以便接收奖励。',
  },
  'rewards.cloudAccount.action': { en: 'Authorise', zh: '授权' },
  'rewards.cloudAccount.missing': {
    en: 'Link your cloud account in the settings first.',
    zh: '请先在设置中绑定您的云账号。',
  },
  'rewards.cloudAccount.personal': {
    en: 'Switch to your personal account first.',
    zh: '请先切换到您的个人账号。',
  },
  'rewards.failure': {
    en: 'The service did not answer. Try again in a moment.',
    zh: '服务没有响应，请稍后重试。',
  },
  'rewards.unavailable': {
    en: 'This reward is not available at the moment.',
    zh: '该奖励暂时不可用。',
  },
  'newcomer.title': { en: 'Welcome gift', zh: '新人礼' },
  'newcomer.available': {
    en: 'You were invited, and a welcome gift is ready for you.',
    zh: '您受邀加入，新人礼已可领取。',
  },
  'newcomer.available.credits': {
    en: {
      one: 'You were invited, and {count} credit is ready for you.',
      other: 'You were invited, and {count} credits are ready for you.',
    },
    zh: '您受邀加入，{count} 积分已可领取。',
  },
  'newcomer.claim': { en: 'Claim', zh: '领取' },
  'newcomer.cloudAccount': {
    en: 'Authorise your cloud account to get your welcome gift.',
    zh: '授权您的云账号即可领取新人礼。',
  },
  'newcomer.shop': {
    en: 'Link your shop to get your welcome gift.',
    zh: '绑定您的店铺即可领取新人礼。',
  },
  'newcomer.shop.action': { en: 'Link shop', zh: '绑定店铺' },
  'newcomer.granted': { en: 'You have received your welcome gift.', zh: '您已领取新人礼。' },
  'dailyCredits.title': { en: 'Daily credits', zh: '每日积分' },
  'dailyCredits.granted': {
    en: {
      one: 'You have received {count} credit today.',
      other: 'You have received {count} credits today.',
    },
    zh: '今日已获得 {count} 积分。',
  },
  'mobileReward.title': { en: 'Get the app for your phone', zh: '下载手机应用' },
  'mobileReward.text': {
    en: 'Use the app on your phone too, and get a reward.',
    zh: '在手机上使用应用，即可获得奖励。',
  },
  'mobileReward.action': { en: 'Get the app', zh: '下载应用' },
  'taskCenter.title': { en: 'Tasks with points', zh: '积分任务' },
  'taskCenter.text': {
    en: 'Try something new and get points for it.',
    zh: '体验新功能，获得积分。',
  },
  'taskCenter.empty': { en: 'No tasks at the moment', zh: '暂无任务' },
  'taskCenter.empty.text': { en: 'New ones will appear here.', zh: '新任务将显示在这里。' },
  'taskCenter.points': {
    en: { one: '{count} point', other: '{count} points' },
    zh: '{count} 积分',
  },
  'taskCenter.start': { en: 'Start', zh: '开始' },
  'taskCenter.start.named': { en: 'Start “{name}”', zh: '开始“{name}”' },
  'taskCenter.done': { en: 'Done', zh: '已完成' },
  'taskCenter.menu': { en: 'Task with points', zh: '积分任务' },
  'taskCenter.leave': { en: 'Start without it', zh: '不作为积分任务' },
  'taskCenter.completed': { en: 'You have completed the task.', zh: '您已完成该任务。' },
  'taskCenter.completed.points': {
    en: 'You have completed the task. Your points are on their way.',
    zh: '您已完成该任务，积分即将到账。',
  },
  'campaignBar.modelMissing': {
    en: 'This model is not available to you.',
    zh: '您暂时无法使用该模型。',
  },
  'campaignBar.close': { en: 'Close announcement', zh: '关闭公告' },
} satisfies Texts;
