import { logger } from '../shared/logger';

/** Does the work; a failure is logged under the message and raised. */
export async function logged<Result>(message: string, work: () => Promise<Result>): Promise<Result> {
  try {
    return await work();
  } catch (error) {
    logger.error(message, error);
    throw error;
  }
}
