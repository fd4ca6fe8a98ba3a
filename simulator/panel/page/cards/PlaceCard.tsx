/*
 * Puts the phone somewhere: at a site, at typed coordinates, a set distance away, or nowhere at
 * all. Each control ends in phone.position.place, where null stands for no satellites. The heading
 * measures the current place against the sites and names the nearest.
 */
import { phone } from '../links';
import { Card, Switch } from '../pieces';
import type { Act, BackendReading, PhoneReading } from '../readings';

/**
 * The approximate length of one degree of latitude, used both to measure distances and to shift
 * the position.
 */
const METRES_A_DEGREE = 111_320;
/**
 * How far the Leave button moves the phone north: 2000 / 111320 adds about 0.018 degrees of
 * latitude.
 */
const AWAY_M = 2_000;

type Spot = { latitude: number; longitude: number };

/**
 * Treats the ground as flat, which is close enough over short distances. Degrees of longitude
 * shrink towards the poles, hence the cosine: at latitude 45, a step of 0.01 degrees east is about
 * 0.00707 degrees of latitude, or 787 m.
 */
function metresBetween(from: Spot, to: Spot): number {
  const north = to.latitude - from.latitude;
  const east = (to.longitude - from.longitude) * Math.cos((from.latitude * Math.PI) / 180);
  return Math.hypot(north, east) * METRES_A_DEGREE;
}

function describe(place: Spot | null, sites: (Spot & { name: string })[]): string {
  if (!place) return 'no satellites';
  // Only the closest site is kept after sorting; with no sites it is undefined and the text stays
  // empty.
  const [nearest] = sites
    .map((site) => ({ name: site.name, metres: metresBetween(place, site) }))
    .sort((one, other) => one.metres - other.metres);
  if (!nearest) return '';
  // Below a kilometre the distance is in whole metres, above it in kilometres with one decimal, so
  // 1540 m reads as 1.5 km.
  const { name, metres } = nearest;
  return metres < 1_000 ? `${Math.round(metres)} m from ${name}` : `${(metres / 1_000).toFixed(1)} km from ${name}`;
}

export function PlaceCard(props: { reading: PhoneReading; backendReading: BackendReading; act: Act }) {
  const { reading, backendReading, act } = props;
  // The form below is keyed by this place. Its fields only take default values, so a new place has
  // to rebuild the form to show up in them, which also discards anything half typed.
  const { place } = reading;
  // The backend names its coordinates lat and lng; they are renamed here to fit both the distance
  // calculation and phone.position.place.
  const sites = backendReading.projects.map(({ name, location }) => ({
    name,
    latitude: location.lat,
    longitude: location.lng,
  }));
  // React calls this with the form's data on submit, so the fields need no state.
  const standAt = (form: FormData) => {
    const number = (name: string) => Number(form.get(name));
    const target = { latitude: number('latitude'), longitude: number('longitude'), accuracy: number('accuracy') };
    // The form has no field for the mock flag, so it is carried over from the current place. The
    // site buttons pass only coordinates and do not carry it.
    act(() => phone.position.place({ ...target, mocked: place?.mocked }));
  };
  return (
    <Card title="Place" aside={describe(place, sites)}>
      <div className="buttons">
        {sites.map(({ name, latitude, longitude }) => (
          <button type="button" key={name} onClick={() => act(() => phone.position.place({ latitude, longitude }))}>
            {name}
          </button>
        ))}
        <button
          type="button"
          disabled={!place}
          onClick={() =>
            act(() => phone.position.place({ ...place!, latitude: place!.latitude + AWAY_M / METRES_A_DEGREE }))
          }
        >
          Leave
        </button>
        <button type="button" onClick={() => act(() => phone.position.place(null))}>
          No satellites
        </button>
      </div>
      <form className="fields" action={standAt} key={JSON.stringify(place)}>
        <label>
          Latitude
          <input name="latitude" inputMode="decimal" required defaultValue={place?.latitude.toFixed(5)} />
        </label>
        <label>
          Longitude
          <input name="longitude" inputMode="decimal" required defaultValue={place?.longitude.toFixed(5)} />
        </label>
        <label>
          Accuracy, m
          <input name="accuracy" inputMode="numeric" required defaultValue={place?.accuracy ?? 8} />
        </label>
        <button type="submit">Go there</button>
      </form>
      <Switch
        label="Position comes from a mock application"
        isOn={place?.mocked ?? false}
        onChange={(mocked) => act(() => phone.position.place(place && { ...place, mocked }))}
      />
    </Card>
  );
}
