/*
 * Runs each shared port case in this process, on the node ports.
 */
import { phone } from '@simulator/testing/phone';
import { portCases } from './ports.cases';
import { portsOf } from './testing';

test.each(Object.entries(portCases))('%s', (_, run) => run(portsOf('node'), phone));
