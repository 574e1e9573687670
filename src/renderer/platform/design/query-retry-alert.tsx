import type { UseQueryResult } from '@tanstack/react-query';
import { RotateCw } from 'lucide-react';
import { useState } from 'react';
import { t } from '../locale/t.ts';
import { Button } from './button.tsx';
import { Notice } from './notice.tsx';

type RetriableQuery = Pick<UseQueryResult, 'data' | 'isError' | 'isFetching' | 'refetch'>;

interface QueryRetryAlertProps {
  queries: readonly RetriableQuery[];
  children: string;
}

/** Says that a part of the screen could not be read, and reads it again. Renders nothing while all is well. */
export function QueryRetryAlert({ queries, children }: QueryRetryAlertProps) {
  const [isRetrying, setIsRetrying] = useState(false);
  const missing = queries.filter(({ data }) => data === undefined);
  // A query that is read again forgets its error.
  if (!isRetrying && !missing.some(({ isError }) => isError)) return null;
  const retry = async (): Promise<void> => {
    setIsRetrying(true);
    await Promise.allSettled(missing.map(({ refetch }) => refetch()));
    setIsRetrying(false);
  };
  return (
    <div role="alert">
      <Notice
        tone="warning"
        action={
          <Button
            icon={RotateCw}
            isBusy={isRetrying || missing.some(({ isFetching }) => isFetching)}
            onClick={() => void retry()}
          >
            {t('common.retry')}
          </Button>
        }
      >
        {children}
      </Notice>
    </div>
  );
}
