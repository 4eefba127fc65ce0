# date=2024_03_05_14_07_09
# version=1.0.0
# algorithmVersion=1.0.0
# gc={"size":{"w":500,"h":3197}}
# gc={"offset":{"x":50,"y":-192}}
# gc={"start":{"x":0,"y":192.0000}}
# gc={"keys":["x","u"],"rm":-3.02}
# timeConfig={"vectorAccel":420,"bitmapAccel":3200,"thresholdAngle":174}
G90
G0 F3000

# Marrel HEAD
# WorkingInfo={"mode":"LASER_CONVEYOR_FEEDER"}
# WorkingInfo={"material":null}
# WorkingInfo={"focalLen":7}
# WorkingInfo={"speed":10}
# WorkingInfo={"power":50}

G0 F9600
G0 X0 Y0

G0 Y192

M4 S0
G1 F1000
M19 S1
M18 S0

M32U1000
M35U160


# Marrel VECTOR HEAD
G4 P0.1
G90
M15 S255
# motion_start

# blockConfig={"powerFactor": 0.5, "isVector": true} 

(cut.svg: power 500, speed 600, z 7)
# Marrel VECTOR TAIL
# motion_end

# Marrel VECTOR HEAD
G4 P0.1
G90
M15 S255
# motion_start

# blockConfig={"powerFactor": 0.2, "isVector": true} 

(score.svg: power 200, speed 3000, z 7)
# Marrel VECTOR TAIL
# motion_end
# Marrel BITMAP HEAD
G4 P0.1
M15 S255

G0 Y192

# motion_start
# blockConfig={"powerFactor":0.6,"density":10,"power":[10,600],"bitmapMode":"grayscale","isVector":false}
(photo.png: power 600, speed 4800, z 7)
# Marrel BITMAP TAIL
# motion_end
# END
# Marrel TAIL
G90
G0 S0
M3 S0
G0 Z0
G0 X0 Y0

G0 U0

G0 F10000
G1 F10000
G4 P0.1
M109 S0
M6 P1
