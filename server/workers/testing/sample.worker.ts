import { reportProgress } from '../reportProgress';

export default function sample(behavior: 'answer' | 'fail' | 'spin' | 'grow'): string {
  if (behavior === 'fail') throw Object.assign(new Error('No such page.'), { code: 'missing' });
  const hoard: unknown[] = [];
  while (behavior !== 'answer') if (behavior === 'grow') hoard.push({ index: hoard.length });
  reportProgress(50);
  return 'done';
}
