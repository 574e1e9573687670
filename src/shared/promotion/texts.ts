import type { Texts } from '#shared/locale/texts.ts';

export const pageTexts = {
  'promotion.title': { en: 'Try an example', zh: '体验案例' },
  'promotion.introduction.title': {
    en: 'See what a finished task looks like',
    zh: '看看完成的任务是什么样子',
  },
  'promotion.introduction.text': {
    en: 'Choose an example from your work. It opens as a finished task, and you get a reward for trying it.',
    zh: '选择一个与您工作相关的案例。它会作为已完成的任务打开，体验后即可获得奖励。',
  },
  'promotion.roles': { en: 'Kinds of work', zh: '工作类型' },
  'promotion.preparing': { en: 'Preparing the example…', zh: '正在准备案例…' },
  'promotion.identity': {
    en: 'Your personal account can try an example and get a reward.',
    zh: '您的个人账号可以体验案例并获得奖励。',
  },
  'promotion.identity.action': { en: 'Switch to personal account', zh: '切换到个人账号' },
  'promotion.choose': {
    en: 'Try an example from your work and get a reward.',
    zh: '体验一个与您工作相关的案例，即可获得奖励。',
  },
  'promotion.choose.action': { en: 'Choose an example', zh: '选择案例' },
  'promotion.choose.title': { en: 'Choose an example', zh: '选择案例' },
  'promotion.choose.text': {
    en: 'It opens as a finished task.',
    zh: '它会作为已完成的任务打开。',
  },
  'promotion.replay': {
    en: 'Watch “{title}” to the end to get your reward.',
    zh: '看完“{title}”即可获得奖励。',
  },
  'promotion.replay.action': { en: 'Open the example', zh: '打开案例' },
  'promotion.probe': {
    en: 'We could not confirm yet that you have tried the example.',
    zh: '暂时无法确认您已体验该案例。',
  },
  'promotion.probe.action': { en: 'Check again', zh: '重新检查' },
  'promotion.binding.credits': {
    en: 'Link your cloud account to get your credits.',
    zh: '绑定云账号即可领取积分。',
  },
  'promotion.binding.membership': {
    en: 'Link your cloud account to get your membership.',
    zh: '绑定云账号即可领取会员。',
  },
  'promotion.binding.action': { en: 'Link account', zh: '绑定账号' },
  'promotion.claim.credits': { en: 'Your credits are ready.', zh: '您的积分已可领取。' },
  'promotion.claim.membership': { en: 'Your membership is ready.', zh: '您的会员已可领取。' },
  'promotion.claim.action': { en: 'Claim', zh: '领取' },
  'promotion.granting': {
    en: 'Your reward is on its way. This can take a few minutes.',
    zh: '奖励正在发放，可能需要几分钟。',
  },
  'promotion.granted': { en: 'You have received your reward.', zh: '您已获得奖励。' },
  'promotion.granted.credits': {
    en: { one: 'You have received {count} credit.', other: 'You have received {count} credits.' },
    zh: '您已获得 {count} 积分。',
  },
  'promotion.granted.membership': {
    en: {
      one: 'You have received a membership for {count} month.',
      other: 'You have received a membership for {count} months.',
    },
    zh: '您已获得 {count} 个月会员。',
  },
  'promotion.failure.case': {
    en: 'This example is no longer available. Choose another one.',
    zh: '该案例已不可用，请选择其他案例。',
  },
  'promotion.failure.importing': {
    en: 'Other data is being imported. Try again when that has finished.',
    zh: '正在导入其他数据，请在完成后重试。',
  },
  'promotion.failure.unreachable': {
    en: 'The service did not answer. Try again in a moment.',
    zh: '服务没有响应，请稍后重试。',
  },
  'creditsCard.title': { en: 'Credits', zh: '积分' },
  'creditsCard.earn': { en: 'Earn credits', zh: '赚取积分' },
  'creditsCard.earned': {
    en: {
      one: '{count} credit earned by invitations',
      other: '{count} credits earned by invitations',
    },
    zh: '已通过邀请获得 {count} 积分',
  },
  'creditsCard.streak': {
    en: { one: 'Checked in for {count} day', other: 'Checked in for {count} days in a row' },
    zh: '已连续签到 {count} 天',
  },
  'creditsCard.code': { en: 'Invitation code', zh: '邀请码' },
  'creditsCard.code.copy': { en: 'Copy invitation code', zh: '复制邀请码' },
  'creditsCard.invite': { en: 'Invitation link', zh: '邀请链接' },
  'creditsCard.invite.copy': { en: 'Copy invitation link', zh: '复制邀请链接' },
  'creditsCard.checkIn.failed': {
    en: 'We could not check you in. Try again in a moment.',
    zh: '签到失败，请稍后重试。',
  },
  'creditsCard.checkIn': { en: 'Check in', zh: '签到' },
  'creditsCard.checkIn.credits': {
    en: { one: 'Check in for {count} credit', other: 'Check in for {count} credits' },
    zh: '签到领 {count} 积分',
  },
} satisfies Texts;
