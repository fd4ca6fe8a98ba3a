import { phone } from '@simulator/testing/phone';
import { portCases, portsOf } from './ports.cases';

test.each(Object.entries(portCases))('%s', (_, run) => run(portsOf('node'), phone));
