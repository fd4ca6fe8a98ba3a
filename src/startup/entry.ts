import { runStage0Bootstrap } from './stage0';

runStage0Bootstrap();
