/*
 * Takes two kinds of material reports for a site: requests for goods and declarations of what was
 * used. Both check the payload first, then the site, the catalogue and the task, and write only
 * when all of that holds. The refusal code is passed down to the shared helpers so that a phone
 * can tell a bad request from a bad declaration. A request goes through the request rules, while a
 * use is inserted here and then handed to the stock rules to settle.
 */
import { v } from 'convex/values';
import { refusal } from '../define';
import { ownerOf } from '../rules/agent/access';
import { createRequest } from '../rules/materials/requests';
import { milliOf, settleUse } from '../rules/materials/stock';
import type { FieldAction, FieldContext, FieldFeature } from './feature';
import { checked } from './payload';

const text = v.optional(v.string());
const REQUEST_INVALID = 'material_request_invalid';
const USE_INVALID = 'material_use_invalid';

const REQUEST = {
  materialName: v.string(),
  quantity: v.number(),
  unit: v.string(),
  urgency: v.union(v.literal('normal'), v.literal('urgent'), v.literal('critical')),
  notes: text,
  taskId: text,
  materialId: text,
};
const USE = {
  materialId: v.string(),
  materialName: v.string(),
  quantityMilli: v.number(),
  unit: v.string(),
  occurredOnDayKey: v.string(),
  taskId: text,
};

function siteOf({ subject: { subjectType, subjectId } }: FieldAction, code: string): string {
  if (subjectType !== 'site') throw refusal(code, 'Material is for a site');
  return subjectId;
}

/** Refuses a task that is not the worker's own on this site. */
function checkTask({ db, worker }: FieldContext, projectId: string, taskId: string | undefined, code: string): void {
  const task = db.get('tasks', taskId);
  // Without a task id there is nothing to check. An id that finds no task is refused too, because
  // undefined never equals the project id.
  if (taskId && (task?.projectId !== projectId || task.workerId !== worker._id)) {
    throw refusal(code, 'The worker has no such task on the site');
  }
}

/**
 * The unit has to match exactly: a material kept in "kg" is not found for a report in "t", as no
 * conversion is made here.
 */
function isInCatalog({ db, worker }: FieldContext, { materialId, unit }: { materialId: string; unit: string }) {
  const material = db.get('materials', materialId);
  return material?.companyId === worker.companyId && material.unit === unit;
}

export const materialWork: FieldFeature = {
  actions: {
    material_request(context, action) {
      const { taskId, urgency, notes, quantity, ...goods } = checked(REQUEST, action.payload, REQUEST_INVALID);
      const projectId = siteOf(action, REQUEST_INVALID);
      const quantityMilli = milliOf(quantity, REQUEST_INVALID);
      // A quantity that `milliOf` turns into 0 is refused here. The name needs two characters
      // after trimming, so " a " fails, but the stored text keeps its spaces.
      if (!quantityMilli || goods.materialName.trim().length < 2 || !goods.unit.trim()) {
        throw refusal(REQUEST_INVALID, 'A request needs a material, a quantity and a unit');
      }
      const { materialId, unit } = goods;
      // A request may name goods in free text without an id. Once an id is given, it has to be in
      // the firm's catalogue.
      if (materialId !== undefined && !isInCatalog(context, { materialId, unit })) {
        throw refusal(REQUEST_INVALID, "The firm's catalogue has no such material in this unit");
      }
      checkTask(context, projectId, taskId, REQUEST_INVALID);
      return createRequest(context, {
        ...ownerOf(context.worker),
        projectId,
        taskId,
        urgency,
        notes,
        createdAt: action.occurredAt,
        items: [{ ...goods, quantityMilli }],
      })._id;
    },

    material_consumption(context, action) {
      const { db, worker } = context;
      const { taskId, ...use } = checked(USE, action.payload, USE_INVALID);
      const projectId = siteOf(action, USE_INVALID);
      // The quantity arrives in its stored whole-number form and skips `milliOf`, so it is tested
      // directly: 1500 passes, while 0, -5 and 1.5 are refused. Unlike a request, a declaration
      // must name a catalogue material.
      if (!isInCatalog(context, use) || !Number.isSafeInteger(use.quantityMilli) || use.quantityMilli <= 0) {
        throw refusal(USE_INVALID, "A declaration needs a quantity of a material from the firm's catalogue");
      }
      checkTask(context, projectId, taskId, USE_INVALID);
      // The row is inserted as pending before settling, so that `settleUse`, which is told only
      // the project, can find it among the site's uses.
      const { _id } = db.insert('materialUse', {
        ...use,
        ...ownerOf(worker),
        projectId,
        taskId,
        occurredAt: action.occurredAt,
        state: 'pending_reconciliation',
      });
      settleUse(context, projectId);
      // The phone gets the id of the declaration itself, whatever settling made of it.
      return _id;
    },
  },
};
