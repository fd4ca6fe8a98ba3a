import { useState } from 'react';
import { dayOf, exactTimeOf, listOf } from '../format';
import { backend } from '../links';
import { Card, Lines, Select, TextField } from '../pieces';
import type { CardProps } from '../readings';
import { useReading } from '../useReading';

const TRAININGS = {
  introductiv_general: 'General induction',
  la_locul_de_munca: 'At the workplace',
  periodic: 'Periodic',
  suplimentar: 'Additional',
};
const TEXTS = {
  equipment: 'Protective equipment',
  hazards: 'Hazards: excavatii; zgomot',
  required: 'Equipment needed: casca; vesta',
  certifications: 'Certifications needed: one; another',
  coordinator: 'Safety coordinator: name; phone',
};

export function SafetyCard({ workerId, backendReading: { projects }, act }: CardProps) {
  const incidents = useReading(() => backend.listSafetyIncidents()).value ?? [];
  const records = useReading(() => backend.readSafetyRecords({ workerId })).value;
  const [texts, setTexts] = useState<Partial<typeof TEXTS>>({});
  const [type, setType] = useState<keyof typeof TRAININGS>('periodic');
  const [site, setSite] = useState<string | null>(null);
  const projectId = site ?? projects[0]?._id ?? '';
  const version = records?.assessments.find((one) => one.projectId === projectId)?.version ?? 0;

  const input = (name: keyof typeof TEXTS) => (
    <TextField
      label={TEXTS[name]}
      value={texts[name] ?? ''}
      onChange={(text) => setTexts({ ...texts, [name]: text })}
    />
  );
  const button = (label: string, press: () => Promise<unknown>) => (
    <button type="button" onClick={() => act(press)}>
      {label}
    </button>
  );
  function assess() {
    const [coordinatorName = '', coordinatorPhone = ''] = listOf(texts.coordinator);
    return backend.setSiteAssessment({
      projectId,
      hazardTypes: listOf(texts.hazards),
      requiredEIP: listOf(texts.required),
      requiredCertifications: listOf(texts.certifications),
      coordinatorName,
      coordinatorPhone,
    });
  }

  return (
    <Card title="Safety">
      <Lines
        title="Incidents of the whole firm"
        none="No phone has reported a fall."
        lines={incidents.map(({ _id, workerName, projectName, occurredAt, accelerometerData, ...incident }) => ({
          key: _id,
          title: workerName ?? incident.workerId,
          detail: [
            `${dayOf(occurredAt)} ${exactTimeOf(occurredAt)}`,
            projectName,
            accelerometerData?.impactMagnitude && `${accelerometerData.impactMagnitude.toFixed(1)} g`,
          ]
            .filter(Boolean)
            .join(' · '),
          state: incident.type.replaceAll('_', ' '),
          isGood: false,
        }))}
      />
      <h3>
        This worker's records: {records?.trainings.length ?? 0} trainings, {records?.equipment.length ?? 0} items
      </h3>
      <Select<keyof typeof TRAININGS> label="Training" value={type} options={TRAININGS} onChoose={setType} />
      <div className="buttons">
        {button('Record as passed', () => backend.addSafetyTraining({ workerId, type, isPassed: true }))}
        {button('Record as failed', () => backend.addSafetyTraining({ workerId, type, isPassed: false }))}
      </div>
      {input('equipment')}
      <div className="buttons">
        {button('Hand it over', () =>
          backend.issueProtectiveEquipment({ workerId, equipmentName: texts.equipment ?? '' }),
        )}
      </div>
      <h3>A site's assessment</h3>
      <Select
        label="Assessed site"
        value={projectId}
        options={Object.fromEntries(projects.map(({ _id, name }) => [_id, name]))}
        onChoose={setSite}
      />
      {input('hazards')}
      {input('required')}
      {input('certifications')}
      {input('coordinator')}
      <div className="buttons">{button(`Publish version ${version + 1}`, assess)}</div>
    </Card>
  );
}
