import { useState } from 'react';
import { Button } from '#renderer/platform/design/button.tsx';
import { TextField } from '#renderer/platform/design/field.tsx';
import { t } from '#renderer/platform/locale/t.ts';
import type { LabelKey } from '#shared/locale/page-texts.ts';
import { QrDialog } from '../qr/qr-dialog.tsx';
import type { QrState } from '../qr/qr-panel.tsx';
import { useRefreshChannels } from '../use-refresh-channels.ts';
import { useQrLogin } from './use-qr-login.ts';

const texts: Partial<Record<QrState, LabelKey>> = {
  scanned: 'channels.weixinDialog.qrScanned',
  confirmed: 'channels.weixinDialog.qrConfirmed',
  expired: 'channels.weixinDialog.qrExpired',
  needVerifycode: 'channels.weixinDialog.verifyCodePrompt',
  verifyBlocked: 'channels.weixinDialog.verifyCodeBlocked',
  error: 'channels.weixinDialog.qrFailed',
};

/** Signs in to WeChat with the user's phone. */
export function WeixinDialog({ onClose }: { onClose: () => void }) {
  const refresh = useRefreshChannels();
  const login = useQrLogin(() => void refresh());
  const text = texts[login.state];
  return (
    <QrDialog
      state={login.state}
      text={text && t(text)}
      code={login.code && { image: login.code.qrImage }}
      appName={t('channels.weixin.label')}
      description={t('channels.weixinDialog.text')}
      onRenew={login.restart}
      onClose={onClose}
    >
      {login.state === 'needVerifycode' && <VerifyCodeForm onSubmit={login.verify} />}
    </QrDialog>
  );
}

function VerifyCodeForm({ onSubmit }: { onSubmit: (digits: string) => void }) {
  const [digits, setDigits] = useState('');
  return (
    <form
      className="flex items-end gap-2"
      onSubmit={(event) => {
        event.preventDefault();
        if (digits.trim()) onSubmit(digits.trim());
      }}
    >
      <TextField
        autoFocus
        isLabelHidden
        inputMode="numeric"
        label={t('channels.weixinDialog.verifyCode')}
        value={digits}
        onChange={(event) => setDigits(event.target.value)}
      />
      <Button type="submit" kind="primary">
        {t('channels.weixinDialog.verify')}
      </Button>
    </form>
  );
}
