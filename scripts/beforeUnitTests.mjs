// Worker threads run built files, also under test.
import { buildServer } from './prepare.mjs';

export const setup = buildServer;
