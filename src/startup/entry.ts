/*
 * Holds early links before the first stage of startup runs.
 */
import { holdEarlyLinks } from './earlyLinks';
import { runStage0Bootstrap } from './stage0';

holdEarlyLinks();
runStage0Bootstrap();
